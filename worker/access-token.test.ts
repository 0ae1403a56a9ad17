import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../service/testing'
import { readAccessTokenFromFile, TokenRefreshes } from './access-token'

afterEach(() => void vi.useRealTimers())

const at = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString()

test.each([
  ['a valid token', { token: 't', expiresAt: at(60) }, 't'],
  ['a token without end', { token: 't' }, 't'],
  ['an expired token', { token: 't', expiresAt: at(-1) }, null],
  ['a token that expires too soon', { token: 't', expiresAt: at(25) }, null],
  ['an empty token', { token: ' ', expiresAt: at(60) }, null],
  ['a damaged file', '{', null],
])('%s is used or not', (_, content, token) => {
  const file = join(temporaryFolder(), 'token.json')
  expect(readAccessTokenFromFile(file)).toBe(null)
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
  expect(readAccessTokenFromFile(file, 30)).toBe(token)
})

test('each request for a fresh token gets its own reply, and silence is no reason to sign the user out', async () => {
  vi.useFakeTimers()
  const sent: any[] = []
  const refreshes = new TokenRefreshes(message => void sent.push(message))
  const outcomes = ['a', 'b', 'c'].map(account => refreshes.request(account).catch(error => error.code))
  expect(sent.map(({ type, accountId }) => [type, accountId])).toEqual(
    ['a', 'b', 'c'].map(account => ['TokenRefreshRequest', account]),
  )
  const reply = { type: 'TokenRefreshResponse' } as const
  refreshes.settle({ ...reply, requestId: sent[1].requestId, ok: true, token: 'for b' })
  refreshes.settle({ ...reply, requestId: sent[0].requestId, ok: false, token: null, error: '会话已结束' })
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await Promise.all(outcomes)).toEqual(['timeout', 'for b', 'network_error'])
  expect(vi.getTimerCount()).toBe(0)
})
