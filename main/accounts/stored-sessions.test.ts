import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { getActiveAccountId } from './active-account'
import { StoredSessions } from './stored-sessions'
import { TokenStore } from './token-store'

let folder: string
let sessions: StoredSessions
beforeEach(() => {
  folder = temporaryFolder()
  sessions = new StoredSessions(folder)
})

test('a request without an account uses the signed-in account, or else one that has a stored token', async () => {
  expect(sessions.getAccessToken()).toBeNull()
  expect(await sessions.refresh()).toBeNull()
  new TokenStore(folder, 'a').setRefreshToken('ra')
  new TokenStore(folder, 'b').setAccessToken('tb')
  expect([sessions.getAccessToken(), sessions.getRefreshToken()]).toEqual(['tb', 'ra'])
  sessions.setAccessToken('t')
  expect(getActiveAccountId(folder)).toBe('default')
  expect([sessions.getAccessToken(), sessions.getRefreshToken()]).toEqual(['t', null])
})

test('signing out removes both tokens of the account and activates no other account', async () => {
  for (const id of ['b', 'a']) sessions.signIn(id, `t${id}`, `r${id}`)
  sessions.clearAccessToken('b')
  expect(getActiveAccountId(folder)).toBe('a')
  sessions.clearAccessToken()
  sessions.clearRefreshToken()
  sessions.clearRefreshToken()
  expect(readdirSync(join(folder, 'accounts/a'))).toEqual([])
  expect([sessions.getAccessToken(), sessions.getRefreshToken(), await sessions.refresh()]).toEqual(
    Array(3).fill(null),
  )
  expect(sessions.getRefreshToken('b')).toBe('rb')
  sessions.signIn('b', 'new', 'rb')
  expect(sessions.getAccessToken()).toBe('new')
})

test('a sign-out holds when the token files cannot be deleted', () => {
  sessions.signIn('a', 't', 'r')
  for (const method of ['clearAccessToken', 'clearRefreshToken'] as const) {
    const inUse = vi.spyOn(TokenStore.prototype, method).mockImplementation(() => {
      throw new Error('EBUSY')
    })
    expect(() => sessions[method]('a')).toThrow('EBUSY')
    inUse.mockRestore()
  }
  expect(new StoredSessions(folder).signedInAccountId()).toBeNull()
})

test.each(['../x', '.', 'a/../..', '/'])('%s is not a valid account id', id => {
  expect(() => sessions.setAccessToken('t', id)).toThrow('Path traversal not allowed')
  expect(() => sessions.getAccessToken(id)).toThrow('Path traversal not allowed')
  expect(readdirSync(folder)).toEqual([])
})
