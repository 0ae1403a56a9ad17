// CommonMark does not end bold text between punctuation and a letter, nor begin it between a letter and punctuation.
// Chinese text has no spaces there, so "**优点：**光线" would show its asterisks. During parsing, a guard
// character that does not count as punctuation is therefore put on the inner side of such markers.

/** A Unicode noncharacter, which no real text contains. */
const BOLD_GUARD = '\ufdd0'

/**
 * Stands for the asterisks of sizes such as "30cm*20cm*10cm" and of words such as "a*b*c" during parsing, where they
 * would mark emphasis.
 */
const TIMES_SIGN = '\ufdd3'
const MULTIPLICATION =
  /\*(?=\d)(?<=\d\p{L}{0,2}\*)|\*(?=[a-z\d])(?<=(?<![a-z\d]|(?<!\\)\*)[a-z\d]+(?:\*[a-z\d]+)*\*)/giu

const LETTER = String.raw`[\p{L}\p{N}]`
/** Other emphasis markers and the escape character must stay next to their neighbours. */
const PUNCTUATION = String.raw`(?![*_~\\])[\p{P}\p{S}]`

const MARKER = String.raw`\*{2,3}`
/** The patterns begin with an asterisk, which the search finds much faster than a kind of letter. */
const PLACES = new RegExp(
  `(${MARKER})(?<=${PUNCTUATION}${MARKER})(?=${LETTER})|(${MARKER})(?<=${LETTER}${MARKER})(?=${PUNCTUATION})`,
  'gu',
)

export const guardBold = (markdown: string) =>
  markdown
    .replace(PLACES, (_, start = '', end = '') => (start ? BOLD_GUARD + start : end + BOLD_GUARD))
    .replace(MULTIPLICATION, TIMES_SIGN)

/** In the address of a link, the parser encodes the characters. */
const withEncoded = (character: string) => new RegExp(`${character}|${encodeURI(character)}`, 'g')
const BOLD_GUARDS = withEncoded(BOLD_GUARD)
const TIMES_SIGNS = withEncoded(TIMES_SIGN)

export const removeBoldGuards = (text: string) => text.replace(BOLD_GUARDS, '').replace(TIMES_SIGNS, '*')
