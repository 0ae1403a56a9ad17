import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { BrowserHost } from '../browser/browser-host'
import { TestView } from '../browser/testing-view'
import { CloseGuard } from '../shell/close-guard'
import { TestApplication } from '../shell/testing'
import { openMainWindow, reopenOnActivation } from './main-window'
import type { Services } from './services'

let application: TestApplication
let services: Services

beforeEach(() => {
  const appPath = temporaryFolder()
  mkdirSync(join(appPath, 'out/main/browser-scripts'), { recursive: true })
  for (const script of ['bridge', 'browser-scripts/overlay-inject', 'browser-scripts/overlay-remove'])
    writeFileSync(join(appPath, `out/main/${script}.js`), '')
  application = new TestApplication(appPath)
  services = {
    application,
    state: {},
    tracking: { track() {} },
    auditLogger: { log() {} },
    closeGuard: new CloseGuard(application.asApplication),
  } as unknown as Services
})
afterEach(() => void vi.restoreAllMocks())

/** Opens a page in the newest window and hands it to the user. */
async function openUsersPage(id: number) {
  const view = new TestView(id)
  vi.spyOn(view.debugger, 'send').mockResolvedValue({ result: {} })
  application.views.set(id, view)
  const browserHost = services.browserHost!
  browserHost.registerWebview(id)
  const opening = browserHost.ensureOpen('https://a.test/')
  await expect.poll(() => view.isLoading).toBe(true)
  view.finish()
  await opening
  const { confirmLeave } = view as { confirmLeave?: () => Promise<boolean> }
  return { browserHost, confirmLeave: confirmLeave! }
}

test("a page is left without a question only if it holds no input of the user's", async () => {
  await openMainWindow(services)
  const { browserHost, confirmLeave } = await openUsersPage(1)
  expect(await confirmLeave()).toBe(true)
  void browserHost.requestTakeover('请登录')
  await browserHost.takeover()
  expect(application.messages).toEqual([])
  for (const [answer, leaves] of [
    ['留在网页', false],
    ['离开', true],
  ] as const) {
    application.answer = answer
    expect(await confirmLeave()).toBe(leaves)
  }
  expect(application.messages).toHaveLength(2)
  const told = application.opened[0]!.sent.map(([channel, value]: any[]) => [
    channel,
    value.state ?? value.reason,
  ])
  expect(told.slice(-3)).toEqual([
    ['browser:takeoverRequested', '请登录'],
    ['browser:statusChanged', 'agent_control'],
    ['browser:statusChanged', 'user_control'],
  ])
})

test('the window opens again when it is wanted, with the banner of a scheduled run, and the old page closes', async () => {
  const connected: unknown[] = []
  const connect = (...values: unknown[]) => void connected.push(values.at(-1))
  Object.assign(services, { agentWindows: { addWindow: connect }, updateManager: { init: connect } })
  await openMainWindow(services)
  reopenOnActivation(services)
  const { browserHost } = await openUsersPage(1)
  application.emit('activate')
  expect([application.opened.length, services.state.isWarmStartup]).toEqual([1, false])

  services.closeGuard.hasUnsavedText = true
  application.opened[0]!.close()
  expect(application.opened[0]!.isDestroyed).toBe(false)
  application.opened[0]!.destroy()
  const setBrand = vi.spyOn(BrowserHost.prototype, 'setOverlayBrand')
  services.scheduledRuns = { getOccupancy: () => ({ brandName: '栗野' }) } as Services['scheduledRuns']
  application.emit('activate')
  application.emit('activate') // Impatient users click twice.
  await expect.poll(() => services.browserHost).not.toBe(browserHost)
  await expect.poll(() => browserHost.state).toBe('idle')
  expect([application.opened.length, services.state.isWarmStartup]).toEqual([2, true])
  expect(setBrand.mock.calls).toEqual([['栗野']])
  const [first, second] = application.opened.map(window => window.asWindow)
  expect(connected).toEqual([first, first, second, second])
})

test('a window that cannot open again ends the application, which would stay invisible', async () => {
  reopenOnActivation(services)
  application.windows.open = () => Promise.reject(new Error('no display'))
  const quit = vi.fn()
  application.on('beforeQuit', quit)
  application.emit('activate')
  await expect.poll(() => quit.mock.calls.length).toBe(1)
})
