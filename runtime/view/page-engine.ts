import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../engine/launch'
import type { Connection, Session } from '../engine/protocol'

/** Receives the events about a page that only the browser session reports. */
export interface PageListener {
  /** False while the page shows nothing, so that the engine may end. */
  readonly isInUse: boolean
  crashed(e: { reason: string; exitCode: number }): void
  closed(): void
  /** The unused page is gone, because the engine is ending. */
  rest(): void
}

export interface EnginePage {
  connection: Connection
  session: Session
  targetId: string
  /** Each page has its own headless window, which determines its size. */
  windowId: number
}

export interface RunningEngine extends Engine {
  /** The engine's initial page. It keeps the engine alive and belongs to no web view. */
  ownPage: Session
}

type CreateContext = (browser: Session) => Promise<string>

const blank = 'about:blank'
const replyLimitMs = 6000
const pageLimitMs = 30_000
const pages = [{ type: 'page' }]

interface PageEngineDependencies {
  launch(): Promise<Engine>
  prepare(engine: RunningEngine): Promise<unknown>
  /** Saves what would be lost with the engine. */
  beforeRest(engine: RunningEngine): Promise<unknown>
  onStrayAddress(url: string): void
  /** The engine ends when it has not been used for this long. */
  idleLimitMs: number
}

/** The headless engine that renders external pages. It runs only while it is used, and starts again after a crash. */
export class PageEngine {
  readonly #pages = new Map<string, PageListener>()
  #engine: Promise<RunningEngine> | undefined
  /** Set while an unused engine is ending. Its profile stays locked until then. */
  #resting: Promise<void> | undefined
  #idleTimer: NodeJS.Timeout | undefined
  #openingCount = 0
  #isClosed = false
  readonly #dependencies: PageEngineDependencies

  constructor(dependencies: PageEngineDependencies) {
    this.#dependencies = dependencies
  }

  /** Every use begins with this call, which keeps the engine running for another while. */
  async start(): Promise<RunningEngine> {
    clearTimeout(this.#idleTimer)
    await this.#resting
    if (this.#isClosed) throw new Error('The browser for web pages has been closed')
    this.#engine ??= this.#start().catch(error => {
      this.#engine = undefined
      throw error
    })
    try {
      return await this.#engine
    } finally {
      this.#restLater()
    }
  }

  /**
   * Opens a page, in a browser context of its own if `createContext` returns the id of one. An engine that no longer
   * replies is replaced. On a slow computer, a working one may need longer for a page than for a reply.
   */
  async open(createContext?: CreateContext): Promise<EnginePage> {
    this.#openingCount++
    return this.#open(createContext).finally(() => this.#openingCount--)
  }

  async #open(createContext?: CreateContext): Promise<EnginePage> {
    const engine = await this.start()
    const page = this.#createPage(engine, createContext)
    const reply = engine.connection.browser.send('Browser.getVersion')
    const limit = (milliseconds: number) => delay(milliseconds, undefined, { ref: false })
    const isWorking = await Promise.race([page, reply, limit(replyLimitMs)])
    const created = isWorking && (await Promise.race([page, limit(pageLimitMs)]))
    if (created) return created
    engine.kill()
    await engine.exited
    return this.#createPage(await this.start(), createContext)
  }

  async #createPage({ connection }: RunningEngine, createContext?: CreateContext): Promise<EnginePage> {
    const browserContextId = await createContext?.(connection.browser)
    const { targetId } = await connection.browser.send('Target.createTarget', {
      url: blank,
      newWindow: true,
      browserContextId,
    })
    const [session, { windowId }] = await Promise.all([
      connection.attach(targetId),
      connection.browser.send('Browser.getWindowForTarget', { targetId }),
    ])
    return { connection, session, targetId, windowId }
  }

  listen(targetId: string, listener: PageListener) {
    this.#pages.set(targetId, listener)
  }

  /** Closes the engine for good. A late call must not start another one, which would hold the profile. */
  async close() {
    this.#isClosed = true
    await (await this.#engine?.catch(() => undefined))?.close()
  }

  kill() {
    void this.#engine?.then(engine => engine.kill()).catch(() => {})
  }

  #restLater() {
    clearTimeout(this.#idleTimer)
    this.#idleTimer = setTimeout(() => this.#restIfUnused(), this.#dependencies.idleLimitMs).unref()
  }

  #restIfUnused() {
    const pages = [...this.#pages.values()]
    if (this.#openingCount || pages.some(page => page.isInUse)) return this.#restLater()
    this.#pages.clear()
    for (const page of pages) page.rest()
    this.#resting = this.#rest().finally(() => {
      this.#resting = undefined
    })
  }

  async #rest() {
    const engine = await this.#engine?.catch(() => undefined)
    if (!engine) return
    await Promise.race([
      this.#dependencies.beforeRest(engine).catch(() => {}),
      delay(replyLimitMs, undefined, { ref: false }),
    ])
    await engine.close()
  }

  async #start(): Promise<RunningEngine> {
    const engine = await this.#dependencies.launch()
    void engine.exited.then(({ code, signal }) => this.#ended(signal ? 'killed' : 'ended', code ?? -1))
    try {
      return await this.#takeCharge(engine)
    } catch (error) {
      engine.kill()
      // Waits for the exit, so that it is not mistaken for the exit of the next engine.
      await engine.exited
      throw error
    }
  }

  async #takeCharge(engine: Engine): Promise<RunningEngine> {
    const { connection } = engine
    const { browser } = connection
    const { targetInfos } = await browser.send('Target.getTargets', { filter: pages })
    const running = { ...engine, ownPage: await connection.attach(targetInfos[0].targetId) }
    browser.on('Target.attachedToTarget', e => e.waitingForDebugger && this.#created(connection, e))
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#pages.get(targetId)?.crashed({ reason: status, exitCode: errorCode }),
    )
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      this.#pages.get(targetId)?.closed()
      this.#pages.delete(targetId)
    })
    await Promise.all([
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      browser.send('Target.setDiscoverTargets', { discover: true, filter: pages }),
      browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: pages,
      }),
      this.#dependencies.prepare(running),
    ])
    return running
  }

  #ended(reason: string, exitCode: number) {
    this.#engine = undefined
    const pages = [...this.#pages.values()]
    this.#pages.clear()
    for (const page of pages) {
      page.crashed({ reason, exitCode })
      page.closed()
    }
  }

  /** Every new page is paused here before it runs. Pop-ups are closed. */
  #created(connection: Connection, { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent) {
    const session = connection.session(sessionId)
    const { targetId, openerId, openerFrameId, url } = targetInfo
    if (openerId || openerFrameId || url !== blank) {
      // Holds back all requests, so that the pop-up's address is never fetched.
      session.send('Fetch.enable', {}).catch(() => {})
      connection.browser.send('Target.closeTarget', { targetId }).catch(() => {})
      if (process.platform === 'darwin' && !openerId && !openerFrameId) this.#dependencies.onStrayAddress(url)
    }
    // A page that stays paused would block the other pages in its process.
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {})
  }
}
