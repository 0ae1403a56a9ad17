import { parseStoredTime } from '../../../common/business-day'
import type { StoredPublishRecord } from '../../../common/publish-records'

const CIRCUIT_BREAK_PERIOD = 10
const CIRCUIT_BREAK_COOLDOWN_MS = 60 * 60_000
const MIN_PREFIX_LENGTH = 5
const MAX_PREFIX_LENGTH = 20

/** A record pauses for an hour after every tenth check. */
export function shouldSkipCheck({
  check_count,
  last_checked_at,
}: Pick<StoredPublishRecord, 'check_count' | 'last_checked_at'>) {
  if (!check_count || check_count % CIRCUIT_BREAK_PERIOD !== 0 || !last_checked_at) return false
  const elapsed = Date.now() - parseStoredTime(last_checked_at)
  // A check that lies in the future was made while the clock was wrong.
  return elapsed >= 0 && elapsed < CIRCUIT_BREAK_COOLDOWN_MS
}

/** NFKC already turns full-width commas, semicolons and colons into ASCII. */
const normalizeTitle = (title: string) =>
  title
    .toLowerCase()
    .normalize('NFKC')
    .replace(/\s+/g, ' ')
    .replace(/[「」『』]/g, '"')
    .replaceAll('、', ',')
    .trim()

/** Whether a page shows the article with the stored title. */
export function isTitleMatch(storedTitle: string, pageTitle: string) {
  const stored = normalizeTitle(storedTitle)
  const page = normalizeTitle(pageTitle)
  if (!stored || !page) return false
  if (page.includes(stored)) return true
  // A short page title, such as "登录", occurs in many article titles by chance.
  if (stored.includes(page)) return page.length >= MIN_PREFIX_LENGTH
  const [longer, shorter] = stored.length >= page.length ? [stored, page] : [page, stored]
  const prefix = longer.slice(0, MAX_PREFIX_LENGTH)
  return prefix.length >= MIN_PREFIX_LENGTH && shorter.includes(prefix)
}
