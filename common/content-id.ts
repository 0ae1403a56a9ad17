import { uuidForm } from './uuid'

export type QueryPair = readonly [key: string, value: string]

/** The query keys that may hold an article's id, in order of preference. */
export const CONTENT_ID_QUERY_KEYS = [
  'id',
  'articleid',
  'article_id',
  'tid',
  'nid',
  'aid',
  'sn',
  'docid',
  'doc_id',
  'itemid',
  'item_id',
  'post_id',
  'postid',
  'news_id',
] as const

/** Hosts of author pages on content platforms. The numbers in their URLs identify people, not articles. */
const NO_CONTENT_ID_HOSTS = new Set(['author.baidu.com', 'space.bilibili.com'])

const PERSONAL_PAGE = /\/profile|\/(?:home|space)$/i
const PAGE_FILE_EXTENSION = /\.(?:html?|shtml|php|jsp|aspx?)$/i
const SHORT_LINK_TOKEN = /^[\w-]{22}$/
const PREFIXED_ARTICLE_ID = /^(?:[a-z]+[-_])?\d+_([a-z\d]{14,})$/i
const LONG_HEXADECIMAL = /^[\da-f]{16,}$/i
const WORD_PREFIX = /^[a-z]+[-_]/i
const LETTER_PREFIX = /^(?:item|doc|[iapv])(?=\d{4})/i
const LONG_ALPHANUMERIC = /^[a-z\d]{14,}$/i
const COMPOSITE_ID_REGEX = /^(\d+)[-_](\d+)$/
const DIGITS = /^\d+$/
const TOKEN = /^[\w-]{8,}$/

/**
 * Extracts an article's id from its URL, so that the article is recognised even when canonical URLs differ. The id is
 * in the last path segment or a query value. Archive dates look like ids and are skipped.
 */
export function extractContentId(
  path: string,
  query: readonly QueryPair[] | null,
  host: string,
): string | null {
  if (NO_CONTENT_ID_HOSTS.has(host.toLowerCase()) || PERSONAL_PAGE.test(path)) return null
  return contentIdOfPath(path) ?? contentIdOfQuery(query ?? [])
}

function contentIdOfPath(path: string): string | null {
  const terminal = path.slice(path.lastIndexOf('/') + 1).replace(PAGE_FILE_EXTENSION, '')
  if (!terminal) return null

  if (SHORT_LINK_TOKEN.test(terminal) && path.includes('/s/')) return terminal
  if (uuidForm.test(terminal)) return terminal.toLowerCase()
  const articleId = PREFIXED_ARTICLE_ID.exec(terminal)?.[1]
  if (articleId) return articleId
  if (LONG_HEXADECIMAL.test(terminal)) return terminal.toLowerCase()

  const stripped = terminal.replace(WORD_PREFIX, '').replace(LETTER_PREFIX, '')
  if (LONG_ALPHANUMERIC.test(stripped) && looksGenerated(stripped)) return stripped
  if (isCompositeId(stripped)) return stripped
  if (DIGITS.test(stripped) && stripped.length >= 4 && !isArchiveDate(stripped)) return stripped
  return null
}

function contentIdOfQuery(query: readonly QueryPair[]): string | null {
  if (!query.length) return null
  for (const key of CONTENT_ID_QUERY_KEYS) {
    const value = getCaseInsensitiveParam(query, key)?.trim()
    if (!value) continue
    if (DIGITS.test(value)) {
      if (value.length >= 4 && !isArchiveDate(value)) return value
    } else if (COMPOSITE_ID_REGEX.test(value)) {
      if (isCompositeId(value)) return value
    } else if (TOKEN.test(value) && (looksGenerated(value) || /^[\da-f]+$/i.test(value))) return value
  }
  return null
}

/** Digits or mixed case distinguish an id from a word. */
const looksGenerated = (text: string) => /\d/.test(text) || (/[a-z]/.test(text) && /[A-Z]/.test(text))

function isCompositeId(text: string): boolean {
  const [, left, right] = COMPOSITE_ID_REGEX.exec(text) ?? []
  if (!left || !right || isCompositeArchiveDate(left, right)) return false
  return right.length >= 4 || left.length + right.length >= 6
}

/** Matches a month (YYYYMM) or a day (YYYYMMDD) of this century. */
function isArchiveDate(digits: string): boolean {
  return /^20\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])?$/.test(digits)
}

/** Matches a year of this century followed by a month and day (MMDD). */
function isCompositeArchiveDate(left: string, right: string): boolean {
  return left.length === 4 && right.length === 4 && isArchiveDate(left + right)
}

function getCaseInsensitiveParam(query: readonly QueryPair[], key: string): string | null {
  const wanted = key.toLowerCase()
  return query.find(([name]) => name.toLowerCase() === wanted)?.[1] ?? null
}
