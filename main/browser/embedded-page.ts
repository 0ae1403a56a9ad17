import { AppError } from '../../common/app-error'
import type { BrowserState } from '../../common/browser-status'
import { within } from '../../common/within'
import type { WebView } from '../../runtime/types'
import { log } from '../base/log'
import { isAccountPage, navigationBlocked } from './allowed-url'
import type { PageFunctions, PageScripts } from './page-scripts'

const COMMAND_TIMEOUT_MS = 30_000
const VIEW_TIMEOUT_MS = 10_000
/** The extra time that a page function gets beyond its own timeout. */
const EVALUATION_MARGIN_MS = 5000

/** Limits the steps that leave a page, so that a hanging one cannot hold on to the browser. */
const PARTING_LIMIT_MS = 3000

export const settle = (step: Promise<unknown>) =>
  within(PARTING_LIMIT_MS, step, () => new Error('The page does not respond')).catch(error =>
    log.warn('[BrowserHost] Failed while leaving the page:', error),
  )

export const browserClosed = () => new AppError('browser_closed', '浏览器已被关闭')
export const viewNotReady = () => new AppError('browser_closed', '浏览器视图未就绪，请稍后重试')

export interface EvaluateOptions {
  awaitPromise?: boolean
  timeoutMs?: number
}

/** Holds the embedded page's control state and web view. All access to its debugger goes through this class. */
export class EmbeddedPage {
  state: BrowserState = 'idle'
  #visit = new AbortController()
  #view: WebView | undefined
  readonly #awaitingView = new Set<() => void>()
  #attaching: Promise<void> | undefined

  constructor(private readonly scripts: PageScripts) {}

  /** The web view, or undefined once it has been destroyed. */
  get view(): WebView | undefined {
    return this.#view?.isDestroyed ? undefined : this.#view
  }

  set view(view: WebView | undefined) {
    this.#view = view
    if (!view) return
    for (const goOn of this.#awaitingView) goOn()
    this.#awaitingView.clear()
  }

  /** Waits for the window to create the web view, which takes a moment after a crash or reload. */
  async viewReady(): Promise<WebView> {
    const next = () => new Promise<void>(resolve => this.#awaitingView.add(resolve))
    if (!this.view) await within(VIEW_TIMEOUT_MS, next(), viewNotReady)
    return this.requireView()
  }

  get url() {
    return this.view?.url ?? ''
  }

  get title() {
    return this.view?.title ?? ''
  }

  /** A signal that aborts, with the reason, when the page is closed, crashes or loses its web view. */
  get visit(): AbortSignal {
    return this.#visit.signal
  }

  endVisit(reason: Error) {
    this.state = 'idle'
    this.#visit.abort(reason)
    this.#visit = new AbortController()
  }

  requireView(): WebView {
    if (!this.view) throw browserClosed()
    return this.view
  }

  requireState(...states: BrowserState[]) {
    if (states.includes(this.state)) return
    throw new AppError('validation', `状态错误: 当前状态 ${this.state}, 需要状态 ${states.join(' 或 ')}`, {
      currentState: this.state,
      requiredStates: states,
    })
  }

  /** A failure to attach is not thrown here; the next command reports it. */
  async attachDebugger() {
    const { view } = this
    if (!view || view.debugger.isAttached) return
    this.#attaching = view.debugger
      .attach()
      .catch(error => log.warn('[BrowserHost] Failed to attach the debugger:', error))
    await this.#attaching
  }

  async detachDebugger() {
    const { view } = this
    const detach = async () => {
      // Wait for a pending attach, which would otherwise complete after the detach.
      await this.#attaching
      if (view?.debugger.isAttached) await view.debugger.detach()
    }
    await settle(detach())
  }

  /**
   * Sends a debugger command. All automation commands pass through here, and only while automation controls the page.
   */
  async sendCdpCommand(method: string, params?: object, timeoutMs = COMMAND_TIMEOUT_MS): Promise<any> {
    if (this.state !== 'agent_control')
      throw new AppError(
        'validation',
        `CDP 权限错误: 仅在 agent_control 状态下允许执行 CDP 命令，当前状态: ${this.state}`,
        { currentState: this.state },
      )
    const view = this.requireView()
    // A frame of another site can send the whole page to an address that would have been refused.
    if (isAccountPage(view.url)) throw navigationBlocked(view.url)
    await this.attachDebugger()
    const timeoutError = () => new AppError('timeout', `CDP 命令执行超时（${timeoutMs / 1000}s）: ${method}`)
    try {
      return await within(timeoutMs, view.debugger.send(method, params), timeoutError)
    } catch (error) {
      log.warn(`[BrowserHost] ${method} failed:`, error)
      throw error
    }
  }

  /** Calls a function, given as source text, in the page. The arguments object is passed unless it is empty. */
  async evaluate<Result = any>(
    source: string,
    args: Record<string, unknown> = {},
    { awaitPromise = false, timeoutMs }: EvaluateOptions = {},
  ): Promise<Result> {
    this.requireState('agent_control')
    const ownLimit = [timeoutMs, args.timeout, args.maxWaitMs].find(limit => typeof limit === 'number')
    const { result, exceptionDetails } = await this.sendCdpCommand(
      'Runtime.evaluate',
      { expression: callExpression(source, args), returnByValue: true, awaitPromise },
      ownLimit ? (ownLimit as number) + EVALUATION_MARGIN_MS : COMMAND_TIMEOUT_MS,
    )
    if (exceptionDetails)
      throw new AppError('internal', '脚本执行失败', {
        error: exceptionDetails.exception?.description ?? exceptionDetails.text,
      })
    return result.value
  }

  /** Calls one of the page scripts. */
  run<Name extends keyof PageFunctions>(
    name: Name,
    ...[args]: Parameters<PageFunctions[Name]>
  ): Promise<Awaited<ReturnType<PageFunctions[Name]>>> {
    return this.evaluate(this.scripts.load(name), { ...args }, { awaitPromise: true })
  }

  /** Calls one of the page scripts in every frame of the page. */
  runInFrames<Name extends keyof PageFunctions>(name: Name) {
    const call = callExpression(this.scripts.load(name), {})
    return this.requireView().evaluateInFrames<ReturnType<PageFunctions[Name]>>(call)
  }
}

// The line breaks terminate any line comment at the end of the source.
const callExpression = (source: string, args: Record<string, unknown>) =>
  Object.keys(args).length
    ? `(() => {\nconst __args = ${JSON.stringify(args)}\nreturn (${source}\n)(__args)\n})()`
    : `(${source}\n)()`
