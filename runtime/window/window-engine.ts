import { spawn } from 'node:child_process'
import { readlink } from 'node:fs/promises'
import type { Protocol } from 'devtools-protocol'
import type { Engine, EngineExit } from '../engine/launch'
import type { Connection, Session } from '../engine/protocol'
import { engineSwitches, type Switches, toArguments } from '../engine/switches'
import type { FirstWindow } from '../types'
import { START_PAGE_NAME } from './engine-settings'

/** Events about a window's page that only the browser session reports. */
export interface TargetListener {
  crashed(e: { reason: string; exitCode: number }): void
  /** The page opened a browser window despite the guards. It has been closed. */
  strayWindow(url: string): void
  closed(): void
  /** The engine exited unexpectedly. */
  engineGone(exit: EngineExit): void
}

interface WindowEngineDependencies {
  startPage(): string
  launch(
    switches: Switches,
    firstWindow: FirstWindow | undefined,
    onSpawn: (connection: Connection) => void,
  ): Promise<Engine>
  /** Another program made the engine open a page, which has been closed again. */
  onStrayAddress(url: string): void
  /** The user clicked the engine's icon in the macOS Dock while no window was open. */
  onDockClick(): void
  /** The user closed the empty first window before the application filled it, or quit the engine on macOS. */
  onQuit(): void
}

const windowTimeoutMs = 15_000
/** An engine that dies twice within this time is not restarted. */
const failureMemoryMs = 60_000

/**
 * The engine that draws the application's windows. Further windows are opened by starting the browser again on the
 * same profile, which hands the request to the running engine.
 */
export class WindowEngine {
  readonly #targets = new Map<string, TargetListener>()
  #engine: Promise<Engine> | undefined
  #isClosing = false
  #lastFailure = Number.NEGATIVE_INFINITY
  processId: number | undefined
  /** True if the engine died with open windows and may be restarted. */
  hasLostWindows = false
  #opening: Promise<unknown> = Promise.resolve()
  #expected: ((targetId: string) => void) | undefined

  /** The empty first window, until `openTarget` takes it. */
  #firstWindow: Promise<string> | undefined

  readonly #dependencies: WindowEngineDependencies

  constructor(dependencies: WindowEngineDependencies) {
    this.#dependencies = dependencies
  }

  get #newWindow(): Switches {
    return { app: `data:${START_PAGE_NAME}?>${this.#dependencies.startPage()}` }
  }

  get isStarted() {
    return this.#engine !== undefined
  }

  /** With `firstWindow` an empty window shows at once, and the first `openTarget` returns it. */
  start(firstWindow?: FirstWindow): Promise<Engine> {
    this.#engine ??= this.#start(firstWindow)
    return this.#engine
  }

  /** Opens an empty window. Calls are queued, because a new page can be identified only by its order. */
  openTarget(): Promise<{ engine: Engine; targetId: string }> {
    const opened = this.#opening.then(() => this.#openTarget())
    this.#opening = opened.catch(() => {})
    return opened
  }

  listen(targetId: string, listener: TargetListener) {
    this.#targets.set(targetId, listener)
  }

  /** Listens to the first window until `openTarget` has passed it on and its new owner listens. */
  readonly #untilFilled: TargetListener = {
    crashed() {},
    strayWindow() {},
    engineGone() {},
    closed: () => {
      this.#isClosing = true
      this.#dependencies.onQuit()
    },
  }

  async close() {
    this.#isClosing = true
    await (await this.#engine?.catch(() => undefined))?.close()
  }

  kill() {
    this.#isClosing = true
    void this.#engine?.then(engine => engine.kill()).catch(() => {})
  }

  async #start(firstWindow?: FirstWindow): Promise<Engine> {
    this.hasLostWindows = false
    if (firstWindow) {
      this.#firstWindow = this.#nextWindow()
      void this.#firstWindow.then(targetId => this.listen(targetId, this.#untilFilled))
    }
    try {
      const engine = await this.#dependencies.launch(
        firstWindow ? this.#newWindow : { 'no-startup-window': true },
        firstWindow,
        connection => this.#watch(connection),
      )
      this.processId = engine.process.pid
      void engine.exited.then(exit => this.#gone(exit))
      return engine
    } catch (error) {
      this.#engine = undefined
      this.#firstWindow = undefined
      throw error
    }
  }

  /** Called before the engine can answer, because each reply takes long while it starts. */
  #watch({ browser }: Connection) {
    browser.on('Target.targetCreated', ({ targetInfo }) => this.#created(browser, targetInfo))
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#targets.get(targetId)?.crashed({ reason: status, exitCode: errorCode }),
    )
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      const listener = this.#targets.get(targetId)
      this.#targets.delete(targetId)
      listener?.closed()
    })
    browser.send('Target.setDiscoverTargets', { discover: true }).catch(() => {})
  }

  /**
   * The engine also exits when its last window closes, which a busy process can notice before the closed window. The
   * next window starts it again.
   */
  #gone(exit: EngineExit) {
    const isClosed = this.#isClosing || exit.code === 0
    this.#engine = undefined
    this.#firstWindow = undefined
    const listeners = [...this.#targets.values()]
    this.#targets.clear()
    if (listeners.length && !isClosed) {
      this.hasLostWindows = performance.now() - this.#lastFailure > failureMemoryMs
      this.#lastFailure = performance.now()
    }
    // On macOS the engine goes on without windows until the user quits it from its menu or the Dock.
    const isQuit = process.platform === 'darwin' && isClosed && !this.#isClosing
    for (const listener of listeners) {
      if (isClosed) listener.closed()
      else listener.engineGone(exit)
    }
    if (isQuit) this.#dependencies.onQuit()
  }

  async #openTarget(): Promise<{ engine: Engine; targetId: string }> {
    // The process is about to exit, so callers need neither a window nor an error.
    if (this.#isClosing) return new Promise(() => {})
    const engine = await this.start()
    const created = this.#firstWindow ?? this.#nextWindow()
    const messenger = this.#firstWindow ? undefined : await askForWindow(engine, this.#newWindow)
    this.#firstWindow = undefined
    let timer: NodeJS.Timeout | undefined
    try {
      const targetId = await Promise.race([
        created,
        engine.exited.then(() => undefined),
        new Promise<never>((_, reject) => {
          messenger?.on('error', reject)
          timer = setTimeout(() => reject(new Error('The browser opened no window')), windowTimeoutMs)
        }),
      ])
      if (targetId) return { engine, targetId }
    } catch (error) {
      messenger?.kill()
      throw error
    } finally {
      clearTimeout(timer)
      this.#expected = undefined
    }
    // The engine was exiting after its last window had closed, so a new one is started.
    messenger?.kill()
    return this.#openTarget()
  }

  #nextWindow() {
    return new Promise<string>(resolve => {
      this.#expected = resolve
    })
  }

  #created(browser: Session, { type, url, targetId, openerId }: Protocol.Target.TargetInfo) {
    if (type !== 'page') return
    if (url.startsWith('data:') && !openerId && this.#expected) return this.#expected(targetId)
    browser.send('Target.closeTarget', { targetId }).catch(() => {})
    if (openerId) this.#targets.get(openerId)?.strayWindow(url)
    else if (process.platform === 'darwin' && !/^https?:/.test(url)) this.#dependencies.onDockClick()
    else this.#dependencies.onStrayAddress(url)
  }
}

/** Starts a second browser process on the same profile, which asks the running engine for a window and exits. */
async function askForWindow(engine: Engine, newWindow: Switches) {
  const program = await readlink(`/proc/${engine.process.pid}/exe`).catch(() => engine.process.spawnfile)
  const switches = engineSwitches({ 'user-data-dir': engine.profileFolder, ...newWindow })
  // If the engine dies right now, this process becomes a full browser. The pipes make it exit with the application.
  return spawn(program, toArguments(switches), { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
}
