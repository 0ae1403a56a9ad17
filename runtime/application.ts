import { networkInterfaces } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { createDialogs } from './dialogs'
import { blockDisplaySleep } from './display-sleep'
import { Emitter } from './emitter'
import { findBrowser } from './engine/find-browser.mjs'
import { launchEngine } from './engine/launch'
import { networkPermissions } from './engine/network-permissions'
import type { Connection } from './engine/protocol'
import { mergeSwitches, type Switches } from './engine/switches'
import { expectedUserAgent, readIdentity, userDataPathFor } from './identity'
import { hasReplacementFailed, relaunchAfterExit } from './relaunch'
import { registerScheme } from './scheme'
import { shell } from './shell'
import { type InstanceLock, takeInstanceLock } from './single-instance'
import { startVariables } from './start-variables.mjs'
import {
  type Application,
  type ApplicationEvents,
  type FirstWindow,
  type IpcRegistry,
  PAGE_ORIGIN,
} from './types'
import { createViewEngine } from './view'
import type { ViewEngine } from './view-engine'
import { onWakeUp } from './wake-up'
import { windowEngineSettings, windowEngineSwitches } from './window/engine-settings'
import { addressOf, contentOf } from './window/file-contents'
import { StartPage } from './window/start-page'
import type { RequestHandler } from './window/window'
import { WindowEngine } from './window/window-engine'
import { Windows } from './window/windows'

/** Longer than the time after which a hung engine is killed, so that no engine outlives this process. */
const engineEndTimeoutMs = 11_000

/** A busy page may take seconds to answer. One that hangs never does. */
const pageAnswerTimeoutMs = 10_000

/** Starting it again delays the next page by half a second. */
const viewEngineIdleLimitMs = 5 * 60_000

/** Creates the application object. Call it once per process. */
export const createApplication = (): Application => new DesktopApplication()

class DesktopApplication implements Application {
  readonly #identity = readIdentity(process.argv[1])
  readonly name = this.#identity.name
  readonly version = this.#identity.version
  readonly appPath = this.#identity.appPath
  readonly isPackaged = this.#identity.isPackaged
  readonly defaultUserDataPath = userDataPathFor(this.name)
  readonly hasReplacementFailed = hasReplacementFailed
  readonly #browser = findBrowser()
  readonly #startPage = new StartPage(this.#identity.displayName, () =>
    join(this.#userDataPath, 'engines', 'background'),
  )

  #userDataPath = this.defaultUserDataPath
  #switches: Switches = { class: this.name }
  #userAgent: string | undefined
  #engineUserAgent: string | undefined
  #reportsCrashes = false
  readonly #launch = Promise.withResolvers<void>()
  readonly launched = this.#launch.promise

  readonly #events = new Emitter<ApplicationEvents>()
  readonly #handlers = new Map<string, Parameters<IpcRegistry['handle']>[1]>()
  readonly #windowEngine = new WindowEngine({
    startPage: () => this.#startPage.html,
    launch: (...launch) => this.#launchWindowEngine(...launch),
    onStrayAddress: url => this.#reportStrayAddress(url),
    onDockClick: () => this.#events.emit('activate'),
    onQuit: () => this.quit(),
  })
  #lazyViews: ViewEngine | undefined
  #instanceLock: InstanceLock | undefined
  #isQuitting = false
  #isExiting = false

  readonly shell = shell
  readonly ipc: IpcRegistry = {
    handle: (channel, handler) => this.#handlers.set(channel, handler),
    isHandled: channel => this.#handlers.has(channel),
    contentOf,
    addressOf,
  }
  readonly windows = new Windows({
    engine: this.#windowEngine,
    onRequest: (window, channel, value) => this.#handleRequest(window, channel, value),
    views: () => this.#views,
    userAgent: () => this.#userAgent,
    onCertificateError: e => this.#events.emit('certificateError', e),
    onFileDropped: e => this.#events.emit('fileDropped', e),
    openFiles: (parent, options) => this.dialogs.openFiles(parent, options),
    startPage: this.#startPage,
    onAllClosed: () => {
      if (this.#isQuitting || this.#isExiting) return
      this.#events.emit(this.#windowEngine.hasLostWindows ? 'activate' : 'allWindowsClosed')
    },
  })
  readonly dialogs = createDialogs({
    pageOf: window => this.windows.pageOf(window),
    browserId: () => this.#windowEngine.processId,
    openMessageWindow: title =>
      this.windows.open({
        width: 480,
        height: 440,
        title,
        content: { kind: 'page', html: '<!doctype html>' },
      }),
  })

  constructor() {
    onWakeUp(() => this.#events.emit('resume'))
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
      process.on(signal, () => void this.#quitOnSignal())
    process.on('exit', () => {
      this.#windowEngine.kill()
      this.#lazyViews?.kill()
      this.#instanceLock?.close()
    })
  }

  get userDataPath() {
    return this.#userDataPath
  }

  set userDataPath(path: string) {
    if (this.#windowEngine.isStarted || this.#lazyViews)
      throw new Error('The user-data folder is in use already')
    this.#userDataPath = path
  }

  get userAgent() {
    return this.#userAgent ?? this.#ownUserAgent
  }

  set userAgent(text: string) {
    this.#userAgent = text === this.#ownUserAgent ? undefined : text
  }

  get #ownUserAgent() {
    this.#engineUserAgent ??= expectedUserAgent(this.#browser, this.#profile('window'))
    return this.#engineUserAgent
  }

  get crashDumpsPath() {
    return join(this.#userDataPath, 'crash-dumps')
  }

  startCrashReporter() {
    this.#reportsCrashes = true
  }

  appendSwitch(name: string, value?: string) {
    this.#switches = mergeSwitches(this.#switches, { [name]: value ?? true })
  }

  async whenReady(firstWindow?: FirstWindow) {
    if (firstWindow?.background) this.#startPage.defaultBackground = firstWindow.background
    await this.#windowEngine.start(firstWindow)
  }

  async requestSingleInstanceLock() {
    this.#instanceLock = await takeInstanceLock(this.#userDataPath, process.argv, (argv: string[]) => {
      this.#events.emit('secondInstance', { argv })
      this.#events.emit('activate')
    })
    return this.#instanceLock !== undefined
  }

  keepStartsWaiting() {
    this.#instanceLock?.keepStartsWaiting()
  }

  async registerScheme(scheme: string, args: string[] = []) {
    const { name, displayName } = this.#identity
    const variables = Object.entries(startVariables).map(([variable, value]) => `${variable}=${value}`)
    const command = [
      ...(variables.length ? ['env', ...variables] : []),
      process.execPath,
      ...process.execArgv,
      process.argv[1],
      ...args,
    ]
    const icon = join(dirname(process.argv[1]), 'icon.svg')
    await registerScheme({ scheme, name, displayName, command, icon, folder: this.#userDataPath })
    return true
  }

  quit() {
    if (this.#isExiting || !this.#events.ask('beforeQuit')) return
    this.#isQuitting = true
    if (this.windows.closeAll()) this.exit()
    else this.#isQuitting = false
  }

  /** A page's report of what the user has just typed can still be on its way. It arrives before the page's answer. */
  async #quitOnSignal() {
    const ownWindows = this.windows.all().filter(window => window.hasBridge)
    const answers = ownWindows.map(window => window.untilResponsive())
    await Promise.race([Promise.allSettled(answers), delay(pageAnswerTimeoutMs)])
    this.quit()
  }

  relaunch(replacement?: string) {
    relaunchAfterExit(this.appPath, replacement)
  }

  exit(code = 0) {
    if (this.#isExiting) return
    this.#isExiting = true
    this.keepStartsWaiting()
    // Gives the engines time to save their pages' storage, but does not wait forever for a hung one.
    const ended = Promise.allSettled([this.#windowEngine.close(), this.#lazyViews?.close()])
    void Promise.race([ended, delay(engineEndTimeoutMs)]).then(() => process.exit(code))
  }

  isOnline() {
    return Object.values(networkInterfaces()).some(addresses => addresses?.some(address => !address.internal))
  }

  blockDisplaySleep() {
    return blockDisplaySleep(this.#identity.displayName)
  }

  on<E extends keyof ApplicationEvents>(event: E, listener: (e: ApplicationEvents[E]) => void) {
    return this.#events.on(event, listener)
  }

  get webViews() {
    return this.#views.webViews
  }

  get partition() {
    return this.#views.partition
  }

  printToPdf(html: string, signal?: AbortSignal) {
    return this.#views.printToPdf(html, signal)
  }

  #handleRequest: RequestHandler = async (window, channel, value) => {
    const handler = this.#handlers.get(channel)
    if (!handler) throw new Error(`No handler for "${channel}"`)
    return handler({ sender: window }, value)
  }

  #reportStrayAddress(url: string) {
    if (/^https?:/.test(url)) this.#events.emit('strayAddress', { url })
  }

  get #views() {
    // Only one engine can listen on the debugging port, and that is the window engine.
    const { 'remote-debugging-port': _, ...switches } = this.#switches
    this.#lazyViews ??= createViewEngine({
      browser: this.#installedBrowser,
      profileFolder: this.#profile('view'),
      switches,
      crashDumpsPath: this.crashDumpsPath,
      userAgent: () => this.userAgent,
      idleLimitMs: viewEngineIdleLimitMs,
      openFiles: (page, options) => this.dialogs.openFiles(this.windows.windowOf(page), options),
      onStrayAddress: url => this.#reportStrayAddress(url),
      onCertificateError: e => this.#events.emit('certificateError', e),
    })
    return this.#lazyViews
  }

  get #installedBrowser() {
    if (this.#browser) return this.#browser
    const message =
      '没有找到浏览器。请安装 Chrome、Edge 或 Chromium，或用环境变量 VELMORA_BROWSER 指定它的位置。'
    throw Object.assign(new Error(message), { code: 'BROWSER_MISSING' })
  }

  #profile = (engine: 'window' | 'view') => join(this.#userDataPath, 'engines', engine)

  async #launchWindowEngine(
    switches: Switches,
    firstWindow: FirstWindow | undefined,
    onSpawn: (connection: Connection) => void,
  ) {
    if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)
      throw new Error('没有可用的显示器：环境变量 DISPLAY 和 WAYLAND_DISPLAY 都没有设置。')
    const engine = await launchEngine({
      kind: 'window',
      browser: this.#installedBrowser,
      profileFolder: this.#profile('window'),
      switches: { ...windowEngineSwitches, ...this.#switches, ...switches },
      settings: windowEngineSettings(firstWindow),
      crashDumpsPath: this.#reportsCrashes ? this.crashDumpsPath : undefined,
      onSpawn: connection => {
        onSpawn(connection)
        this.#launch.resolve()
      },
    })
    const { browser } = engine.connection
    this.#engineUserAgent = engine.userAgent
    // Grants what a desktop application's page expects, including access to a service on this computer.
    for (const name of permissions)
      browser
        .send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: PAGE_ORIGIN })
        .catch(() => {})
    return engine
  }
}

const permissions = ['clipboard-read', 'clipboard-write', 'notifications', ...networkPermissions]
