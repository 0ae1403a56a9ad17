import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { PowerSaveBlockerManager } from './keep-awake'

let dir: string
let running: number
let started: number
let isPossible: boolean
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'accounts-awake-'))
  running = started = 0
  isPossible = true
})
afterEach(() => rmSync(dir, { recursive: true }))

const file = () => join(dir, 'power-save-config.json')
async function startRun() {
  const manager = new PowerSaveBlockerManager(
    {
      async blockDisplaySleep() {
        await new Promise(done => setTimeout(done, 5))
        if (!isPossible) throw new Error('no session bus')
        running++
        started++
        return () => void running--
      },
    },
    dir,
  )
  await manager.init()
  return manager
}

test('the setting survives a restart and holds only one blocker at a time', async () => {
  const first = await startRun()
  await Promise.all([first.setEnabled(true), first.setEnabled(true)])
  expect([first.getEnabled(), running, started]).toEqual([true, 1, 1])
  await first.cleanup()
  expect(running).toBe(0)

  const second = await startRun()
  expect([second.getEnabled(), running]).toEqual([true, 1])
  await Promise.all([second.setEnabled(false), second.setEnabled(true), second.setEnabled(false)])
  expect([second.getEnabled(), running, readFileSync(file(), 'utf8')]).toEqual([
    false,
    0,
    '{"enabled":false}',
  ])
})

test('without a blocker the setting stays off and the file is unchanged', async () => {
  writeFileSync(file(), '{"enabled":true}')
  isPossible = false
  const manager = await startRun()
  expect(manager.getEnabled()).toBe(false)
  await expect(manager.setEnabled(true)).rejects.toMatchObject({
    code: 'internal',
    message: 'Failed to start power save blocker',
  })
  expect(readFileSync(file(), 'utf8')).toBe('{"enabled":true}')
})

test('only a literal true enables it, and an unwritable file leaves the display free to sleep', async () => {
  for (const content of ['{"enabled":"true"}', '{', 'null']) {
    writeFileSync(file(), content)
    expect((await startRun()).getEnabled()).toBe(false)
  }
  rmSync(file())
  mkdirSync(file())
  const manager = await startRun()
  await manager.setEnabled(true)
  await manager.setEnabled(false)
  expect([manager.getEnabled(), running]).toEqual([false, 0])
})
