import type { LineMatch } from '../../common/knowledge-records'

const MARKED_LENGTH = 2000

export interface LineQuery {
  query: string
  caseSensitive: boolean
  wholeWord: boolean
  useRegex: boolean
}

export const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/** Throws "INVALID_REGEX" for a pattern that does not compile. */
export function createLineMatcher({ query, caseSensitive, wholeWord, useRegex }: LineQuery) {
  const source = useRegex ? query : escapeRegExp(query)
  try {
    // Compiled by itself first, because the group around it would make a pattern such as "a)(b" valid.
    new RegExp(source)
  } catch {
    throw new Error('INVALID_REGEX')
  }
  const before = wholeWord && /^\w/.test(query) ? '(?<!\\w)' : ''
  const after = wholeWord && /\w$/.test(query) ? '(?!\\w)' : ''
  const pattern = new RegExp(`${before}(?:${source})${after}`, caseSensitive ? 'g' : 'gi')
  const required = Buffer.from(useRegex ? '' : caseSensitive ? query : longestCaselessRun(query))

  return {
    /** Rules a file out by its bytes, which is many times faster than decoding it. */
    mayMatch: (bytes: Buffer) => bytes.includes(required),
    matches: (line: string) => line.search(pattern) >= 0,
    highlightText: (line: string): LineMatch['marks'] =>
      [...line.slice(0, MARKED_LENGTH).matchAll(pattern)]
        .filter(([text]) => text)
        .map(({ 0: text, index }) => [index, index + text.length]),
  }
}

const longestCaselessRun = (query: string) =>
  query.split(/\p{Cased}/u).reduce((longest, run) => (run.length > longest.length ? run : longest))
