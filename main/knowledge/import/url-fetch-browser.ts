import { randomUUID } from 'node:crypto'
import { AppError } from '../../../common/app-error'
import { untilAborted } from '../../../common/until-aborted'
import { within } from '../../../common/within'
import type { WebViewRegistry } from '../../../runtime/types'
import { log } from '../../base/log'
import type { Broadcast } from '../../base/window-events'
import type { PageScripts } from '../../browser/page-scripts'
import type { ExtractedHtml } from '../../browser-scripts/extract'
import { cannotOpen, readPage, viewGone } from './read-page'

/** The first view after a start can take many seconds on a busy computer. */
const MOUNT_TIMEOUT_MS = 30_000

interface Dependencies {
  webViews: Pick<WebViewRegistry, 'get'>
  scripts: Pick<PageScripts, 'load'>
  broadcast: Broadcast
}

/** Fetches pages as a browser renders them. The window has one hidden view for this, so fetches take turns. */
export class UrlFetchBrowser {
  readonly #dependencies: Dependencies
  readonly #activeRequests = new Map<string, AbortController>()
  readonly #pendingMounts = new Map<string, { resolve(viewId: number): void; reject(error: Error): void }>()
  #lastTurn = Promise.resolve()

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  async fetchArticle(url: string, requestId: string = randomUUID()): Promise<ExtractedHtml> {
    const cancel = new AbortController()
    this.#activeRequests.set(requestId, cancel)
    const earlier = this.#lastTurn
    const page = untilAborted(earlier, cancel.signal).then(() => this.#fetch(url, requestId, cancel.signal))
    this.#lastTurn = Promise.allSettled([earlier, page]).then(() => {})
    try {
      return await page
    } finally {
      this.#activeRequests.delete(requestId)
    }
  }

  cancel(requestId: string) {
    entryOf(this.#activeRequests, requestId)?.abort(new AppError('aborted', '已取消网页抓取'))
  }

  completeMount(requestId: string, viewId: number) {
    entryOf(this.#pendingMounts, requestId)?.resolve(viewId)
  }

  reportFailure(requestId: string, reason: string) {
    entryOf(this.#pendingMounts, requestId)?.reject(cannotOpen(reason))
  }

  async #fetch(url: string, requestId: string, cancel: AbortSignal) {
    const { webViews, scripts, broadcast } = this.#dependencies
    const mounted = new Promise<number>((resolve, reject) =>
      this.#pendingMounts.set(requestId, { resolve, reject }),
    )
    const timeout = () => new AppError('timeout', '网页抓取超时，请稍后重试')
    try {
      broadcast('urlfetch:mount', { requestId, url })
      const view = webViews.get(await within(MOUNT_TIMEOUT_MS, untilAborted(mounted, cancel), timeout))
      if (!view || view.isDestroyed) throw viewGone()
      return await readPage(view, url, scripts.load('extract'), cancel)
    } finally {
      this.#pendingMounts.delete(requestId)
      broadcast('urlfetch:unmount', { requestId })
    }
  }
}

/** The window's messages can arrive after the fetch has ended. */
function entryOf<T>(entries: Map<string, T>, requestId: string) {
  if (!entries.has(requestId)) log.debug(`[UrlFetchBrowser] Nothing is waiting for request ${requestId}`)
  return entries.get(requestId)
}
