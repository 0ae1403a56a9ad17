import { setTimeout as delay } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import type { WaitResult } from '../browser-scripts/wait'
import { type CaptureReason, type CaptureTarget, capture } from './capture'
import type { EmbeddedPage } from './embedded-page'
import type { HtmlConverter } from './html-converter'
import type { Overlay } from './overlay'
import { PageInput } from './page-input'
import type { Measure } from './page-measures'
import { PageWaits } from './page-waits'
import type { HtmlPreprocessConfig } from './preprocess-html'
import type { TypeMode } from './typing'

const DEFAULT_WAIT_MS = 5000
const SLEEP_BOUNDS_MS = { least: 100, most: 60_000 }
/** Matches the errors raised when a navigation interrupts a script that is waiting in the page. */
const leftPage = /Execution context was destroyed|Cannot find context|Inspected target navigated or closed/

interface ExtractResult {
  url: string
  title: string
  markdown: string
  html: string
  /** The number of characters in the Markdown. */
  wordCount: number
}

/** The actions that automation performs on the page. Each one reports a usage event. */
export class PageActions {
  readonly #input: PageInput
  readonly #waits: PageWaits

  constructor(
    private readonly page: EmbeddedPage,
    overlay: Overlay,
    private readonly converter: HtmlConverter,
    private readonly measure: Measure,
  ) {
    this.#input = new PageInput(page, overlay)
    this.#waits = new PageWaits(page)
  }

  snapshot() {
    return this.measure(
      'browser_cdp_snapshot',
      async () => {
        const snapshot = await this.page.run('snapshot')
        const frames = await this.page.runInFrames('describe-frame')
        return { ...snapshot, frames: frames.filter(frame => frame !== null) }
      },
      result => ({ element_count: result?.interactiveElements.length }),
    )
  }

  extract(
    selector?: string,
    preprocess?: HtmlPreprocessConfig,
    earlier?: readonly string[],
  ): Promise<ExtractResult> {
    return this.measure(
      'browser_cdp_extract',
      async () => {
        const {
          url,
          title,
          html: found,
        } = await this.page.run('extract', selector ? { selector, earlier } : {})
        const { html, markdown } = await this.converter.convert(found, preprocess)
        return { url, title, markdown, html, wordCount: markdown.length }
      },
      result => ({ word_count: result?.wordCount }),
    )
  }

  click(ref: string, signal?: AbortSignal) {
    return this.measure(
      'browser_cdp_click',
      () => this.#input.click(ref, signal),
      (result, error) => ({
        new_tab_opened: result?.newTabOpened,
        error_code: error instanceof AppError ? error.code : undefined,
      }),
    )
  }

  scroll(direction: 'up' | 'down', amount: number) {
    return this.measure(
      'browser_cdp_scroll',
      () => this.page.run('scroll', { direction, amount }),
      () => ({ direction, amount }),
    )
  }

  type(ref: string, text: string, mode: TypeMode, signal?: AbortSignal) {
    return this.measure(
      'browser_cdp_type',
      () => this.#input.type(ref, text, mode, signal),
      result => ({
        text_length: text.length,
        mode,
        replace_degraded: result?.replaceDegraded ?? false,
        replace_fallback: result?.replaceFallback ?? 'none',
      }),
    )
  }

  pressKey(key: string, ref?: string, signal?: AbortSignal) {
    return this.measure(
      'browser_cdp_press_key',
      () => this.#input.pressKey(key, ref, signal),
      () => ({ key, has_target_ref: !!ref }),
    )
  }

  wait(condition: string, value?: string, timeout?: number) {
    const limit = timeout ?? DEFAULT_WAIT_MS
    return this.measure(
      'browser_cdp_wait',
      () => this.#waitFor(condition, value, timeout, limit),
      result => ({
        condition,
        value,
        timeout: limit,
        ...(result?.success === false && { status: 'failure', error_message: result.error }),
      }),
    )
  }

  expectAnswer() {
    return this.#waits.expectAnswer()
  }

  waitForAnswer(options: Parameters<PageWaits['forAnswer']>[0]) {
    return this.#waits.forAnswer(options)
  }

  loginState() {
    return this.measure(
      'browser_cdp_login_check',
      async () =>
        this.page.view ? this.page.run('login-state') : { isLoggedIn: false, confidence: 0 as number },
      result => ({
        is_logged_in: result?.isLoggedIn,
        confidence: result?.confidence,
        ...(result?.confidence === 0 && { status: 'failure', error_message: 'webContents is null' }),
      }),
    )
  }

  capture(reason: CaptureReason, target?: CaptureTarget) {
    return this.measure(
      'browser_cdp_capture',
      () => capture(this.page, reason, target),
      (result, error) => ({
        reason,
        output_to_file: !!target && 'outputPath' in target && !!target.outputPath,
        image_width: result?.width,
        image_height: result?.height,
        // The second half of a rejection message only lists what would be allowed, so it is dropped.
        ...(error !== undefined && { error_message: errorMessage(error).split('，')[0] }),
      }),
    )
  }

  async #waitFor(
    condition: string,
    value: string | undefined,
    timeout: number | undefined,
    limit: number,
  ): Promise<WaitResult> {
    switch (condition) {
      case 'time':
        await delay(sleepTime(timeout, value))
        return { success: true }
      case 'load':
        return this.#waits.forLoad(limit)
      case 'networkidle':
        return this.#waits.forQuietNetwork(limit)
      case 'selector':
      case 'text':
        try {
          return await this.page.run('wait', { condition, value: value ?? '', timeout: limit })
        } catch (error) {
          if (!leftPage.test(errorMessage(error))) throw error
          return { success: false, error: '页面正在导航重定向，执行上下文已重置' }
        }
      default:
        throw new AppError('validation', 'Unknown wait condition', { condition })
    }
  }
}

function sleepTime(timeout?: number, value = ''): number {
  const written = value.trim() ? Number(value) : Number.NaN
  const wanted = timeout ?? (Number.isNaN(written) ? DEFAULT_WAIT_MS : written)
  return Math.min(Math.max(wanted, SLEEP_BOUNDS_MS.least), SLEEP_BOUNDS_MS.most)
}
