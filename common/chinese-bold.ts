// CommonMark does not end bold text between punctuation and a letter, nor begin it between a letter and punctuation.
// Chinese has no spaces to help out, so "**优点：**光线" would show its asterisks. For the time of parsing, a guard
// character that does not count as punctuation is therefore put on the inner side of such markers.

/** A Unicode noncharacter, which no real text contains. */
const GUARD = '\ufdd0'

const LETTER = String.raw`[\p{L}\p{N}]`
/** Other emphasis markers and the escape character must stay next to their neighbours. */
const PUNCTUATION = String.raw`(?![*_~\\])[\p{P}\p{S}]`

const placesToGuard = (opening: string, closing: string) =>
  new RegExp(`(${PUNCTUATION}(?=(?:${closing})${LETTER})|${LETTER}(?:${opening})(?=${PUNCTUATION}))`, 'gu')

const ASTERISKS = String.raw`\*{2,3}`
const IN_MARKDOWN = placesToGuard(ASTERISKS, ASTERISKS)
const IN_HTML = placesToGuard(`${ASTERISKS}|<strong[^>]*>`, `${ASTERISKS}|</strong>`)

export const guardBold = (markdown: string) => markdown.replace(IN_MARKDOWN, `$1${GUARD}`)

/** The same for HTML that is about to be converted to Markdown and parsed again. */
export const guardBoldInHtml = (html: string) => html.replace(IN_HTML, `$1${GUARD}`)

export const removeBoldGuards = (text: string) => text.replaceAll(GUARD, '').replaceAll(encodeURI(GUARD), '')
