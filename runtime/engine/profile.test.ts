import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openProfile } from './profile'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'profile-'))
})
afterEach(() => {
  for (const made of [folder, `${folder}-2`]) rmSync(made, { recursive: true, force: true })
})

/** On Windows the engine holds a lock file instead. */
const testLinks = test.skipIf(process.platform === 'win32')

testLinks.each([
  { of: 'a renamed computer is removed', host: 'old-name', left: [] },
  { of: 'this computer is left to the engine', host: hostname(), left: ['SingletonLock'] },
])('the lock of $of', async ({ host, left }) => {
  symlinkSync(`${host}-12345`, join(folder, 'SingletonLock'))
  expect(await openProfile(folder)).toBe(folder)
  expect(readdirSync(folder)).toEqual(left)
})

testLinks(
  'uses another folder while an engine runs, and merges settings into the existing ones',
  async () => {
    const socket = join(folder, 'socket')
    const engine = createServer().listen(socket)
    symlinkSync(socket, join(folder, 'SingletonSocket'))
    expect(await openProfile(folder, { download: { ask: true } })).toBe(`${folder}-2`)
    engine.close()
    // Other users of the computer must not read the cookies.
    expect(statSync(`${folder}-2/Default`).mode & 0o077).toBe(0)

    const preferences = join(`${folder}-2`, 'Default/Preferences')
    writeFileSync(preferences, '{"download":{"folder":"/a"},"list":[1]}')
    await openProfile(`${folder}-2`, { download: { ask: true }, list: [2] })
    expect(JSON.parse(readFileSync(preferences, 'utf8'))).toEqual({
      download: { folder: '/a', ask: true },
      list: [2],
    })
  },
)
