import { createReadStream, existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { assembleRelease, packRelease } from '../scripts/pack-release.mjs'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
let updateServer: Server
// The window checks for updates by itself when it starts, so the server waits until the test is listening.
let startServing: () => void
const mayServe = new Promise<void>(resolve => (startServing = resolve))

beforeAll(async () => {
  const installed = join(desktop.folder, 'installed/Sorvent')
  await Promise.all([
    assembleRelease(installed, '1.9.9'),
    packRelease({ out: join(desktop.folder, 'new'), version: '1.10.0', notes: '更快了', compression: 1 }),
  ])
  desktop.command = [join(installed, 'sorvent')]
  const files = readdirSync(installed, { recursive: true, encoding: 'utf8' })
  expect(files.filter(file => file.endsWith('.map'))).toEqual([])
  const notices = readFileSync(join(installed, 'LICENSES.txt'), 'utf8')
  expect(notices).toMatch(/^react [\d.]+ \(MIT\)\n\nMIT License\n\nCopyright/m)
  expect(notices).toMatch(/^Node\.js is licensed for use as follows/m)

  updateServer = createServer(async (request, response) => {
    await mayServe
    const file = join(desktop.folder, 'new', request.url!)
    if (!existsSync(file)) return response.writeHead(404).end()
    response.setHeader('Content-Length', statSync(file).size)
    createReadStream(file).pipe(response)
  })
  await new Promise(done => updateServer.listen(0, '127.0.0.1', () => done(undefined)))
})
afterAll(() => updateServer?.close())

test('an installed release updates itself once nothing blocks the restart', async () => {
  const { port } = updateServer.address() as AddressInfo
  const { page, exited, process } = await desktop.open({ VELMORA_UPDATE_URL: `http://127.0.0.1:${port}` })
  expect(await page.evaluate(() => velmoraSettings.version)).toBe('1.9.9')
  await page.evaluate(() => {
    globalThis.updateSteps = []
    electronAPI.updates.onStatusChanged(
      ({ status }) => updateSteps.at(-1) === status || updateSteps.push(status),
    )
    electronAPI.window.onCloseRequest(() => updateSteps.push('may it close?'))
    void electronAPI.updates.checkForUpdates()
  })
  startServing()
  const steps = () => page.evaluate(() => updateSteps)
  await expect
    .poll(async () => (await steps()).filter(step => step !== 'checking'), { timeout: 30_000 })
    .toEqual(['available', 'downloading', 'downloaded'])

  await page.evaluate(async () => {
    await electronAPI.window.setAgentRunning(true)
    await electronAPI.updates.restartAndInstall()
  })
  await delay(2500)
  expect([await steps(), process.exitCode]).toEqual([expect.arrayContaining(['may it close?']), null])
  await page.evaluate(async () => {
    await electronAPI.window.cancelClose()
    await electronAPI.window.setAgentRunning(false)
  })

  desktop.awaitRestart()
  await page.evaluate(() => void electronAPI.updates.restartAndInstall())
  expect(await exited).toBe(0)
  const renewed = await desktop.findRestarted()
  expect(await renewed.evaluate(() => velmoraSettings.version)).toBe('1.10.0')
  expect(readdirSync(join(desktop.folder, 'installed'))).toEqual(['Sorvent'])
  await desktop.press('alt+F4')
  await expect.poll(() => desktop.processes(), { timeout: 10_000 }).toEqual([])
})

declare global {
  var updateSteps: string[]
}
