import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { addAnswer } from '../main/analysis/testing'
import { GeoBrandIndicesRepo } from '../main/db/geo-brand-indices-repo'
import { insertBrand } from '../main/db/testing'
import { useDesktop } from './support/use-desktop'

const slow = { timeout: 10_000 }
const desktop = useDesktop()
const inUserData = (name: string) => join(desktop.userDataDir, name)
const isWindowEngine = (command: string) => command.includes('engines/window') && !command.includes('--type=')
// An application that a failed test has left open would receive the starts of the following ones.
beforeEach(() => desktop.endProcesses())

test('the first start creates the database, a second start passes on its sign-in link, and closing ends all processes', async () => {
  const first = await desktop.open()
  expect(statSync(inUserData('velmora.db')).mode & 0o777).toBe(0o600)
  const [log] = readdirSync(inUserData('logs'))
  expect(readFileSync(inUserData(`logs/${log}`), 'utf8')).toContain('[velmora] Database initialized')

  const signIn = first.page.evaluate(
    () => new Promise(resolve => electronAPI.auth.onDeepLinkCallback(resolve)),
  )
  const second = desktop.launch(['"velmora://auth/callback?code=a&state=b"'])
  expect(await second.exited).toBe(0)
  expect(await signIn).toEqual({ code: 'a', state: 'b' })

  await desktop.press('alt+F4')
  expect(await first.exited).toBe(0)
  expect(desktop.processes()).toEqual([])
  expect(readdirSync(desktop.userDataDir)).not.toContain('velmora.db-wal')
})

test('answers without figures, as after an update, are counted before the window opens', async () => {
  const db = new Database(inUserData('velmora.db'))
  onTestFinished(() => void db.close())
  insertBrand(db, 'brand')
  addAnswer(db, { completed_at: '2026-03-02T01:00:00.000Z', rankings: [['brand', 1]] })
  const { process, exited } = await desktop.open()
  expect(new GeoBrandIndicesRepo(db).list()).toHaveLength(2)
  process.kill('SIGTERM')
  await exited
})

test('a quit waits for confirmation while a run is streaming', async () => {
  const { page, process, exited } = await desktop.open()
  await page.evaluate(() => {
    globalThis.closeRequests = 0
    electronAPI.window.onCloseRequest(() => closeRequests++)
    return electronAPI.window.setAgentRunning(true)
  })
  const requests = () => page.evaluate(() => electronAPI.window.cancelClose().then(() => closeRequests))

  process.kill('SIGTERM')
  process.kill('SIGTERM')
  await expect.poll(requests, slow).toBe(1)
  await desktop.press('alt+F4')
  await expect.poll(requests, slow).toBe(2)

  process.kill('SIGTERM')
  await expect.poll(() => page.evaluate(() => closeRequests), slow).toBe(3)
  await page.evaluate(() => void electronAPI.window.confirmClose())
  expect(await exited).toBe(0)
  expect(readFileSync(inUserData('pending_telemetry.json'), 'utf8')).toContain('force_close')
})

test('a start while the application is still closing opens a new window', async () => {
  const first = await desktop.open()
  const service = desktop.processes().find(id => desktop.commandOf(id).includes('out/service/'))
  process.kill(Number(service), 'SIGSTOP') // The application waits for a moment before it ends a hung service.
  await desktop.press('alt+F4')
  await expect.poll(first.output, slow).toContain('[velmora] Shutting down')
  const second = await desktop.open()
  expect(first.process.exitCode).toBe(0)
  second.process.kill()
  expect(await second.exited).toBe(0)
})

test('closing the window ends a busy application, which notices the end of the engine first', async () => {
  const { page, process: application, exited } = await desktop.open()
  application.kill('SIGSTOP')
  page.close().catch(() => {})
  const hasEngine = () => desktop.processes().some(id => isWindowEngine(desktop.commandOf(id)))
  await expect.poll(hasEngine, slow).toBe(false)
  application.kill('SIGCONT')
  expect(await exited).toBe(0)
})

test('a crashed page does not block quitting', async () => {
  const { page, process, exited, output } = await desktop.open()
  await page.evaluate(() => electronAPI.window.setAgentRunning(true))
  const session = await page.createCDPSession()
  session.send('Page.crash').catch(() => {})
  await expect.poll(output, slow).toContain('[Renderer gone]')
  process.kill('SIGTERM')
  expect(await exited).toBe(0)
})

// This test comes last, because it takes the display away.
test('a lost window is reopened, but the application quits when the desktop session has ended', async () => {
  const first = await desktop.open()
  desktop.awaitRestart()
  process.kill(Number(desktop.processes().find(id => isWindowEngine(desktop.commandOf(id)))), 'SIGKILL')
  await desktop.findRestarted()
  first.process.kill()
  await first.exited

  const second = await desktop.open()
  desktop.endSession()
  await expect.poll(() => second.process.exitCode, { timeout: 30_000 }).toBe(0)
  await expect.poll(() => desktop.processes(), slow).toEqual([])
})

declare global {
  var closeRequests: number
}
