const MAX_HEADER_DELAY_MS = 120_000

/**
 * The service asks a scheduled run with this header to wait so many seconds for a model that is out of reach. The usual
 * `Retry-After` would also come from other servers on the way, which ask everybody and without an end.
 */
export const RUN_PAUSE_HEADER = 'velmora-run-pause'

/** Reads a duration such as "1m2.5s300ms" as milliseconds. Returns null for any other text. */
function parseDuration(text: string): number | null {
  const [whole, minutes = 0, seconds = 0, milliseconds = 0] =
    /^(?:(\d+)m(?!s))?(?:([\d.]+)s)?(?:(\d+)ms)?$/.exec(text.trim()) ?? []
  return whole ? Number(minutes) * 60_000 + Number(seconds) * 1000 + Number(milliseconds) : null
}

/** Returns the wait in milliseconds that a rate-limit reply asks for, or null if it names no usable one. */
export function parseRetryDelay(headers: Headers, now = Date.now()): number | null {
  const retryAfter = headers.get('retry-after') ?? ''
  const candidates = [
    /^\d+$/.test(retryAfter) ? Number(retryAfter) * 1000 : Date.parse(retryAfter) - now,
    ...['x-ratelimit-reset-requests', 'x-ratelimit-reset-tokens'].flatMap(name => {
      const value = headers.get(name) ?? ''
      return [Number(value) * 1000 - now, parseDuration(value)]
    }),
  ]
  return candidates.find(delay => delay !== null && delay > 0 && delay <= MAX_HEADER_DELAY_MS) ?? null
}

export const backOffDelay = (attempt: number) => 2 ** attempt * 500 + Math.random() * 500
