import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isPrivate } from '../../common/testing'
import {
  clearActiveAccountId,
  getActiveAccountId,
  getSignedOutAccountId,
  setActiveAccountId,
} from './active-account'
import { extractExpiresInSecondsFromToken, findAccountIdWithToken, TokenStore } from './token-store'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, renameSync: vi.fn(fs.renameSync) }
})

let dir: string
let store: TokenStore
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  dir = mkdtempSync(join(tmpdir(), 'accounts-'))
  store = new TokenStore(dir, 'a')
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(dir, { recursive: true })
})

const inSeconds = (seconds: number) => Math.floor(Date.now() / 1000) + seconds
const tokenOf = (payload: unknown) => `h.${Buffer.from(JSON.stringify(payload)).toString('base64url')}`

test('a token file is private and carries an expiry only when one was given', () => {
  for (const expiresIn of [undefined, 0, -5, Infinity, NaN]) {
    store.setAccessToken('t', expiresIn)
    expect(Object.keys(readFile())).toEqual(['token', 'updatedAt'])
  }
  store.setAccessToken('t', 90)
  const { updatedAt, expiresAt } = readFile()
  expect(Date.parse(expiresAt) - Date.parse(updatedAt)).toBe(90_000)
  expect(isPrivate(store.getAccessTokenFilePath('a'))).toBe(true)

  function readFile() {
    return JSON.parse(readFileSync(store.getAccessTokenFilePath('a'), 'utf8'))
  }
})

test('a token that cannot be stored leaves nothing behind', () => {
  const file = store.getRefreshTokenFilePath('a')
  store.setRefreshToken('old')
  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw new Error('The disk failed')
  })
  expect(() => store.setRefreshToken('new')).toThrow()
  expect(store.getRefreshToken()).toBe('old')
  expect(readdirSync(dirname(file))).toEqual(['refresh-token.json'])
})

test.each([
  { rule: 'a minute is enough', exp: 60, read: true, valid: true },
  { rule: 'less is not', exp: 59, read: true, valid: false },
  { rule: 'no claim', exp: undefined, read: true, valid: false },
  { rule: 'the file says it is over', exp: 600, expiresAt: -1, read: false, valid: false },
  { rule: 'an unreadable expiry never ends', exp: 600, expiresAt: NaN, read: true, valid: true },
])('whether a token is valid for sending: $rule', ({ exp, expiresAt, read, valid }) => {
  const token = tokenOf(exp === undefined ? {} : { exp: inSeconds(exp) })
  store.setAccessToken(token)
  if (expiresAt !== undefined) {
    const time = Number.isNaN(expiresAt) ? 'soon' : new Date(Date.now() + expiresAt * 1000).toISOString()
    writeFileSync(store.getAccessTokenFilePath('a'), JSON.stringify({ token, expiresAt: time }))
  }
  expect(store.getAccessToken()).toBe(read ? token : null)
  expect(store.getValidAccessToken()).toBe(valid ? token : null)
  if (exp === 59) expect(store.getValidAccessToken(30)).toBe(token)
})

test('tokens without a readable future expiry have no remaining time', () => {
  for (const token of [
    'one-segment',
    'a.b',
    tokenOf(null),
    tokenOf({ exp: 'soon' }),
    tokenOf({ exp: inSeconds(0) }),
  ])
    expect(extractExpiresInSecondsFromToken(token)).toBeNull()
  expect(
    extractExpiresInSecondsFromToken(tokenOf({ exp: inSeconds(600), name: '王小明ÿ~~~' })),
  ).toBeGreaterThan(590)
})

test('a reader in another process never sees half a file', async () => {
  const long = 'x'.repeat(50_000)
  store.setAccessToken(`0${long}`)
  const file = store.getAccessTokenFilePath('a')
  const reader = spawn(process.execPath, [
    '-e',
    `let reads = 0
     const seen = new Set()
     process.stdin.resume().on('end', () => { console.log(seen.size, reads); process.exit() })
     const read = () => {
       const { token } = JSON.parse(require('fs').readFileSync(process.argv[1], 'utf8'))
       if (token.length !== 50001) throw Error('half a token')
       seen.add(token[0])
       if (++reads === 20) console.log('reading')
       setTimeout(read, 1) // Windows replaces no file while it is open.
     }
     read()`,
    file,
  ])
  let output = ''
  reader.stdout.on('data', data => (output += data))
  await once(reader.stdout, 'data')
  for (let i = 0; i < 300; i++) store.setAccessToken(`${i % 10}${long}`)
  reader.stdin.end()
  const [code] = await once(reader, 'exit')
  expect(code).toBe(0)
  expect(Number(output.split('\n')[1].split(' ')[0])).toBeGreaterThan(1)
})

test('the active-account file tolerates invalid content and records a sign-out', () => {
  expect(getActiveAccountId(dir)).toBeNull()
  for (const content of ['{', 'null', '{"accountId":""}']) {
    writeFileSync(join(dir, 'active-account.json'), content)
    expect(getActiveAccountId(dir)).toBeNull()
    expect(getSignedOutAccountId(dir)).toBeNull()
  }
  setActiveAccountId(dir, 'a')
  expect([getActiveAccountId(dir), getSignedOutAccountId(dir)]).toEqual(['a', null])
  clearActiveAccountId(dir)
  clearActiveAccountId(dir)
  expect([getActiveAccountId(dir), getSignedOutAccountId(dir)]).toEqual([null, 'a'])
  setActiveAccountId(dir, 'b')
  expect([getActiveAccountId(dir), getSignedOutAccountId(dir)]).toEqual(['b', null])
})

test('only folders count as accounts', () => {
  expect(findAccountIdWithToken(dir)).toBeNull()
  mkdirSync(join(dir, 'accounts'))
  writeFileSync(join(dir, 'accounts', '0'), '')
  store.setAccessToken('t')
  expect(findAccountIdWithToken(dir)).toBe('a')
})
