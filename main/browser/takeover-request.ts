import { AppError } from '../../common/app-error'
import type { BrowserStatus } from '../../common/browser-status'
import type { Track } from '../../common/usage-events'
import type { EmbeddedPage } from './embedded-page'

export interface TakeoverResult {
  success: true
  currentUrl: string
  currentTitle: string
}

interface Waiting {
  reason: string
  resolve(): void
  reject(error: Error): void
}

/** Lets automation ask the user for help and wait until the page is handed back. */
export class TakeoverRequests {
  #waiting: Waiting | undefined

  constructor(
    private readonly page: EmbeddedPage,
    private readonly track: Track,
  ) {}

  get isPending() {
    return this.#waiting !== undefined
  }

  get status(): Pick<BrowserStatus, 'takeoverRequested' | 'takeoverReason'> {
    return this.#waiting ? { takeoverRequested: true, takeoverReason: this.#waiting.reason } : {}
  }

  /** A new request replaces one that is still pending. */
  add(reason: string, signal?: AbortSignal): Promise<TakeoverResult> {
    this.reject(new AppError('aborted', '已有新的接管请求'))
    const startedAt = Date.now()
    const report = (properties: Record<string, unknown>) =>
      this.track('browser_request_takeover', {
        url: this.page.url,
        reason,
        duration_ms: Date.now() - startedAt,
        ...properties,
      })
    report({ status: 'pending' })
    return new Promise((resolve, reject) => {
      const waiting: Waiting = {
        reason,
        resolve: () => {
          report({ status: 'success' })
          resolve({ success: true, currentUrl: this.page.url, currentTitle: this.page.title })
        },
        reject: error => {
          report({ status: 'failure', error_message: error.message })
          reject(error)
        },
      }
      this.#waiting = waiting
      signal?.addEventListener('abort', () => waiting === this.#waiting && this.reject(signal.reason), {
        once: true,
      })
    })
  }

  resolve() {
    this.#take()?.resolve()
  }

  reject(error: Error) {
    this.#take()?.reject(error)
  }

  #take() {
    const waiting = this.#waiting
    this.#waiting = undefined
    return waiting
  }
}
