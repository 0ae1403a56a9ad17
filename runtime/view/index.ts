import { launchEngine } from '../engine/launch'
import { CookiePartition } from '../partition'
import { printToPdf } from '../print'
import type { AppWindow, WebViewRegistry } from '../types'
import type { ViewEngine, ViewEngineDependencies } from '../view-engine'
import type { PageHost } from '../window/private-channel'
import { AddressWindow, addressPage } from './address-window'
import { PageClipboard } from './clipboard'
import elementScript from './element.ts?page-script'
import { ElementHost } from './element-host'
import { EngineScreen } from './engine-screen'
import { viewEngineSettings, viewEngineState, viewEngineSwitches } from './engine-settings'
import { LazyWebView } from './lazy-view'
import type { ToElement, ViewSize } from './messages'
import { PageEngine, type RunningEngine } from './page-engine'

export const createViewEngine = (dependencies: ViewEngineDependencies): ViewEngine =>
  new WebViewEngine(dependencies)

let lastId = 0

class WebViewEngine implements ViewEngine {
  readonly #views = new Map<number, LazyWebView>()
  readonly #hosts = new WeakMap<PageHost, ElementHost>()
  readonly #clipboard = new PageClipboard(content => {
    for (const view of this.#views.values()) view.copied(content)
  })
  readonly #engine: PageEngine
  /** The user agent that the running engine was started with. */
  #userAgent = ''
  #screen!: EngineScreen

  readonly partition = new CookiePartition(async () => (await this.#engine.start()).ownPage)
  readonly webViews: WebViewRegistry = {
    get: id => this.#views.get(id),
    prepare: () => void this.#engine.start().catch(() => {}),
  }
  readonly #dependencies: ViewEngineDependencies

  constructor(dependencies: ViewEngineDependencies) {
    this.#dependencies = dependencies
    const { onStrayAddress, idleLimitMs } = dependencies
    this.#engine = new PageEngine({
      launch: () => this.#launch(),
      prepare: engine => this.#prepare(engine),
      beforeRest: engine => this.partition.remember(engine.ownPage),
      onStrayAddress,
      idleLimitMs,
    })
  }

  printToPdf(html: string, signal?: AbortSignal) {
    return printToPdf(this.#engine, html, signal)
  }

  async equip(page: PageHost) {
    this.#hosts.set(page, new ElementHost(page, (size, show) => this.#createView(page, size, show)))
    await page.addScript(elementScript)
  }

  addressPage = addressPage

  addressWindow(window: AppWindow, page: PageHost): AppWindow {
    const shown = new AddressWindow(window)
    this.#hosts.get(page)!.onView = view => shown.show(view)
    return shown
  }

  close() {
    return this.#engine.close()
  }

  kill() {
    this.#engine.kill()
  }

  #createView(host: PageHost, size: ViewSize, show: (message: ToElement) => void) {
    const { openFiles, userAgent, onCertificateError } = this.#dependencies
    const view = new LazyWebView(++lastId, size, {
      openPage: async listener => {
        const page = await this.#engine.open()
        this.#engine.listen(page.targetId, listener)
        return page
      },
      userAgent: () => (userAgent() === this.#userAgent ? undefined : userAgent()),
      show,
      onCertificateError,
      openFiles: options => openFiles(host, options),
      fillClipboard: content => this.#clipboard.write(content),
      matchScreen: size => this.#screen.match(size),
      onCookies: () => this.partition.mayHaveChanged(),
    })
    this.#views.set(view.id, view)
    view.on('destroyed', () => this.#views.delete(view.id))
    return view
  }

  async #prepare(engine: RunningEngine) {
    this.#screen = new EngineScreen(engine.connection.browser, () => {
      for (const view of this.#views.values()) view.applySize().catch(() => {})
    })
    // Not awaited, because nothing can be copied before the first page has loaded.
    this.#clipboard.start(engine)
    await this.partition.start(engine.ownPage)
  }

  #launch() {
    const { browser, profileFolder, switches, crashDumpsPath, userAgent } = this.#dependencies
    this.#userAgent = userAgent()
    return launchEngine({
      kind: 'view',
      browser,
      profileFolder,
      crashDumpsPath,
      switches: { ...switches, ...viewEngineSwitches, 'user-agent': this.#userAgent },
      settings: viewEngineSettings,
      localState: viewEngineState,
    })
  }
}
