import { expect, test } from 'vitest'
import { parseRetryDelay } from './retry-delay'

const NOW = Date.parse('2026-01-01T00:00:00Z')

test.each<[Record<string, string>, number | null]>([
  [{ 'Retry-After': '30' }, 30_000],
  [{ 'Retry-After': '0' }, null],
  [{ 'Retry-After': '121' }, null],
  [{ 'Retry-After': 'Thu, 01 Jan 2026 00:00:10 GMT' }, 10_000],
  [{ 'x-ratelimit-reset-requests': '1m2.5s300ms' }, 62_800],
  [{ 'x-ratelimit-reset-requests': String(NOW / 1000 + 5) }, 5000],
  [{ 'x-ratelimit-reset-requests': '6m0s', 'x-ratelimit-reset-tokens': '500ms' }, 500],
  [{ 'x-ratelimit-reset-tokens': 'soon' }, null],
])('the headers %j ask for a wait of %s', (headers, delay) => {
  expect(parseRetryDelay(new Headers(headers), NOW)).toBe(delay)
})
