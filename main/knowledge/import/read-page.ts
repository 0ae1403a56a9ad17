import { AppError } from '../../../common/app-error'
import { errorMessage } from '../../../common/error-message'
import { untilAborted } from '../../../common/until-aborted'
import { within } from '../../../common/within'
import type { LoadError, WebView } from '../../../runtime/types'
import { log } from '../../base/log'
import type { ExtractedHtml } from '../../browser-scripts/extract'
import { NetworkEventTracker } from './network-event-tracker'

/** One deadline for loading and for the network to become quiet. */
const PAGE_OPEN_TIMEOUT_MS = 20_000
/** A page whose script never ends would otherwise hold up every later fetch. */
const EXTRACT_TIMEOUT_MS = 20_000
const ERR_ABORTED = -3
/** Some sites send real articles with an error status, so only a short page counts as an error page. */
const MAX_ERROR_PAGE_LENGTH = 2000

/**
 * A relative address would lead nowhere from the saved document. Many sites show a placeholder until a picture is
 * scrolled into view, and keep its address in a data attribute.
 */
const COMPLETE_ADDRESSES = `
  for (const link of document.links) link.href = link.href
  for (const picture of document.images) {
    const deferred = picture.dataset.src || picture.dataset.original
    if (deferred) picture.src = deferred
    if (picture.getAttribute('src')) picture.src = picture.src
  }`
const RESPONSE_STATUS = `performance.getEntriesByType('navigation')[0]?.responseStatus`

export const cannotOpen = (reason: string) =>
  new AppError('internal', `无法打开该网页：${reason}`, { type: 'page_unreachable' })
export const viewGone = () => cannotOpen('网页渲染进程已退出')
const extractionFailed = (details?: { error: string }) =>
  new AppError('internal', '网页正文提取失败', details)

/** Loads a page in the view, waits until it has settled, and returns its main part. */
export async function readPage(view: WebView, url: string, extractScript: string, cancel: AbortSignal) {
  const ended = new AbortController()
  const tracker = new NetworkEventTracker()
  const listeners = [
    view.on('crashed', ({ reason, exitCode }) => {
      log.error(`[UrlFetchBrowser] The page's process is gone: ${reason}, exit code ${exitCode}`)
      ended.abort(new AppError('browser_crashed', '网页渲染进程异常退出'))
    }),
    view.on('destroyed', () => ended.abort(viewGone())),
    // The page may redirect to an address that fails, and the engine then shows its own error page.
    view.on('didFailLoad', failure => {
      if (failure.isMainFrame && failure.code !== ERR_ABORTED) ended.abort(cannotOpen(failure.description))
    }),
    view.debugger.onEvent((method, params) => tracker.handle(method, params)),
  ]
  let timer: NodeJS.Timeout | undefined
  const deadline = new Promise(resolve => (timer = setTimeout(resolve, PAGE_OPEN_TIMEOUT_MS)))
  const step = <T>(work: Promise<T>) => untilAborted(untilAborted(work, cancel), ended.signal)
  view.setMuted(true)

  try {
    await step(monitorNetwork(view))
    await step(Promise.race([deadline, navigate(view, url).then(() => tracker.whenQuiet())]))
    // The engine runs no script in a page while its next document is awaited.
    if (view.isLoading) view.stop()
    return await step(within(EXTRACT_TIMEOUT_MS, extractArticle(view, extractScript), extractionFailed))
  } catch (error) {
    // Report a crash first, then a cancellation, and only then the failure of the interrupted step.
    ended.signal.throwIfAborted()
    if (cancel.aborted) view.stop()
    cancel.throwIfAborted()
    throw error
  } finally {
    clearTimeout(timer)
    for (const stopListening of listeners) stopListening()
    // Not awaited: a page that hangs would never confirm it.
    view.debugger.detach().catch(error => log.debug('[UrlFetchBrowser] Detaching failed:', error))
  }
}

async function monitorNetwork(view: WebView) {
  try {
    await view.debugger.attach()
    await view.debugger.send('Network.enable')
  } catch (error) {
    throw new AppError('internal', '网页抓取调试通道不可用', { error: errorMessage(error) })
  }
}

/** A load is aborted when the page replaces itself, which is no failure. */
function navigate(view: WebView, url: string) {
  return view.load(url).catch((error: Partial<LoadError>) => {
    if (error.failure?.code !== ERR_ABORTED) throw cannotOpen(errorMessage(error))
  })
}

async function extractArticle(view: WebView, script: string): Promise<ExtractedHtml> {
  const expression = `${COMPLETE_ADDRESSES}; ({ ...(${script})({}), status: ${RESPONSE_STATUS} })`
  const { result } = await view.debugger
    .send('Runtime.evaluate', { expression, returnByValue: true })
    .catch(error => {
      throw extractionFailed({ error: errorMessage(error) })
    })
  if (typeof result?.value !== 'object' || !result.value) throw extractionFailed()
  const { url, title = '', html = '' }: Partial<ExtractedHtml> = result.value
  const { status } = result.value
  if (status >= 400 && html.length < MAX_ERROR_PAGE_LENGTH) throw cannotOpen(`HTTP ${status}`)
  return { url: url || view.url, title, html }
}
