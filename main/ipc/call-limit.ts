import { AppError } from '../../common/app-error'
import { log } from '../base/log'

const MAX_RATE_LIMIT_VIOLATIONS = 3
const RESET_TIMEOUT_MS = 30 * 60_000

/** Selects the message for the user, who may well delete a dozen records in a minute. */
const TOO_FREQUENT = { field: 'call', reason: 'too_frequent' }

const limits = new Map<string, { count: number; resetAt: number }>()
const rateLimitViolations = new Map<string, number>()

/** Counts a call on the channel, across all windows, and throws when the limit for the time window is exceeded. */
export function checkRateLimit(channel: string, limit = 30, windowMs = 60_000) {
  const now = performance.now() // The wall clock could be set back.
  let current = limits.get(channel)
  if (!current || now > current.resetAt)
    limits.set(channel, (current = { count: 0, resetAt: now + windowMs }))
  if (++current.count <= limit) return
  recordRateLimitViolation(channel)
  throw new AppError('validation', `Rate limit exceeded for ${channel}`, TOO_FREQUENT)
}

/** Records a rejected call. Returns true if it reached the threshold and was written to the log. */
function recordRateLimitViolation(channel: string): boolean {
  const count = (rateLimitViolations.get(channel) ?? 0) + 1
  if (count >= MAX_RATE_LIMIT_VIOLATIONS) {
    log.error(`[security] Excessive rate limit violations for ${channel}: ${count}`)
    rateLimitViolations.delete(channel)
    return true
  }
  rateLimitViolations.set(channel, count)
  setTimeout(() => rateLimitViolations.delete(channel), RESET_TIMEOUT_MS).unref()
  return false
}
