import type { LineMatch } from '../../common/knowledge-records'

/** Nobody reads further in a line, and a file without line breaks would be sent to the window as a whole. */
const SHOWN_LENGTH = 2000

export interface LineQuery {
  query: string
  caseSensitive: boolean
  wholeWord: boolean
  useRegex: boolean
}

export const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/**
 * People write "L3 Pro 净水器" and "L3 Pro净水器" alike, and an imported PDF doesn't tell which of them was typed. So a
 * text is found with and without spaces at these places.
 */
const CHANGE_OF_SCRIPT = /(?<=\p{Script=Han}) *(?=[\w%¥])|(?<=[\w%¥]) *(?=\p{Script=Han})/u

/** Throws "INVALID_REGEX" for a pattern that does not compile. */
export function createLineMatcher({ query, caseSensitive, wholeWord, useRegex }: LineQuery) {
  const parts = query.split(CHANGE_OF_SCRIPT)
  const source = useRegex ? query : parts.map(escapeRegExp).join(' *')
  try {
    // Compiled by itself first, because the group around it would make a pattern such as "a)(b" valid.
    new RegExp(source)
  } catch {
    throw new Error('INVALID_REGEX')
  }
  const before = wholeWord && /^\w/.test(query) ? '(?<!\\w)' : ''
  const after = wholeWord && /\w$/.test(query) ? '(?!\\w)' : ''
  const pattern = new RegExp(`${before}(?:${source})${after}`, caseSensitive ? 'g' : 'gi')
  const required = longestRun(useRegex ? literalsOf(query) : parts.join(GAP), caseSensitive)

  return {
    /**
     * Matches wherever a line may match in a text's UTF-8 bytes, decoded as Latin-1. Ruling lines out this way is many
     * times faster than decoding them.
     */
    hint: new RegExp(
      escapeRegExp(Buffer.from(required).toString('latin1')),
      caseSensitive || !/\p{Cased}/u.test(required) ? 'g' : 'gi',
    ),
    /** Returns undefined if the line does not match. */
    match(line: string): Omit<LineMatch, 'lineNumber'> | undefined {
      if (line.search(pattern) < 0) return
      const lineContent = line.slice(0, SHOWN_LENGTH)
      const marks = [...lineContent.matchAll(pattern)].filter(([text]) => text)
      return { lineContent, marks: marks.map(({ 0: text, index }) => [index, index + text.length]) }
    },
  }
}

/** Separates texts, because no line contains it. */
const GAP = '\n'

/** Returns the texts that every match of a pattern contains, or nothing if it has groups or alternatives. */
const literalsOf = (pattern: string) =>
  /[(|]|\\[ckpPux\d]/.test(pattern)
    ? ''
    : pattern
        .replace(/\\.|\[(?:\\.|[^\]\\])*\]/gsu, GAP)
        .replace(/.?(?:[*+?]|\{\d+(?:,\d*)?\})|[.^$]/gsu, GAP)

/** The letter case of ASCII letters is ignored in Latin-1, too. That of other letters would change the bytes. */
function longestRun(text: string, caseSensitive: boolean) {
  const runs = text.split(caseSensitive ? GAP : /\n|(?![A-Za-z])\p{Cased}/u)
  return runs.reduce((longest, run) => (run.length > longest.length ? run : longest))
}
