import { AppError } from '../../common/app-error'
import type { BrowserState } from '../../common/browser-status'
import { within } from '../../common/within'
import type { WebView } from '../../runtime/types'
import { log } from '../base/log'
import type { PageFunctions, PageScripts } from './page-scripts'

const COMMAND_TIMEOUT_MS = 30_000
const VIEW_TIMEOUT_MS = 10_000
/** What a page function may take beyond the time that it gives itself. */
const EVALUATION_MARGIN_MS = 5000

export const browserClosed = () => new AppError('browser_closed', '浏览器已被关闭')
export const viewNotReady = () => new AppError('browser_closed', '浏览器视图未就绪，请稍后重试')

export interface EvaluateOptions {
  awaitPromise?: boolean
  timeoutMs?: number
}

/** The one embedded page: who holds it, the web view that shows it, and the only way to its debugger. */
export class EmbeddedPage {
  state: BrowserState = 'idle'
  #visit = new AbortController()
  #view: WebView | undefined
  readonly #awaitingView = new Set<() => void>()
  #attaching: Promise<void> | undefined

  constructor(private readonly scripts: PageScripts) {}

  /** Undefined once it is destroyed. */
  get view(): WebView | undefined {
    return this.#view?.isDestroyed ? undefined : this.#view
  }

  set view(view: WebView | undefined) {
    this.#view = view
    if (!view) return
    for (const goOn of this.#awaitingView) goOn()
    this.#awaitingView.clear()
  }

  /** The window makes the web view; after a crash or a reload it takes a moment. */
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

  /** Aborted, with the reason, when the page is closed, dies or loses its web view. */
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

  /** A failure shows at the next command. */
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
    // Attaching that is under way would end after the detaching.
    await this.#attaching
    if (!view?.debugger.isAttached) return
    await view.debugger
      .detach()
      .catch(error => log.warn('[BrowserHost] Failed to detach the debugger:', error))
  }

  /** Every command of automation passes here: only while automation holds the page. */
  async sendCdpCommand(method: string, params?: object, timeoutMs = COMMAND_TIMEOUT_MS): Promise<any> {
    if (this.state !== 'agent_control')
      throw new AppError(
        'validation',
        `CDP 权限错误: 仅在 agent_control 状态下允许执行 CDP 命令，当前状态: ${this.state}`,
        { currentState: this.state },
      )
    const view = this.requireView()
    await this.attachDebugger()
    const timeoutError = () => new AppError('timeout', `CDP 命令执行超时（${timeoutMs / 1000}s）: ${method}`)
    try {
      return await within(timeoutMs, view.debugger.send(method, params), timeoutError)
    } catch (error) {
      log.warn(`[BrowserHost] ${method} failed:`, error)
      throw error
    }
  }

  /** Calls a function in the page, given as source text, with the record unless that is empty. */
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
}

// The line breaks end a comment that the source may close with.
const callExpression = (source: string, args: Record<string, unknown>) =>
  Object.keys(args).length
    ? `(() => {\nconst __args = ${JSON.stringify(args)}\nreturn (${source}\n)(__args)\n})()`
    : `(${source}\n)()`
