import { networkPermissions } from './engine/network-permissions'
import type { Session } from './engine/protocol'
import type { PrintedPage } from './types'
import { openOwnPage } from './view/own-page'
import type { PageEngine, PageListener } from './view/page-engine'

/** On an `https:` page, the engine would request `http:` pictures over HTTPS, which their servers may not offer. */
const address = 'http://print.velmora.localhost/'
const a4 = { paperWidth: 210 / 25.4, paperHeight: 297 / 25.4 }

/** After this time, the page is printed without the pictures that have not arrived. */
const LOADING_TIMEOUT_MS = 10_000

/** Waits until all fonts and pictures have loaded or failed, and returns the number of pictures that failed. */
const countMissingPictures = `document.fonts.ready
  .then(() => Promise.all(Array.from(document.images, image => image.decode().then(() => 0, () => 1))))
  .then(failures => failures.reduce((sum, failure) => sum + failure, 0))`

/** Paper does not scroll, so a table that would leave the page gets smaller. Small letters are a little wider. */
export const fitTables = `for (const table of document.querySelectorAll('table')) {
  const { left, width } = table.getBoundingClientRect()
  const room = document.body.clientWidth - left
  if (width > room) table.style.zoom = 0.98 * room / width
}`

/** The engine must not end as unused before the page is printed. */
const keepsEngine: PageListener = { isInUse: true, crashed() {}, closed() {}, rest() {} }

/** Prints self-contained HTML in a page that shares nothing with the web views. Its scripts do not run. */
export async function printToPdf(
  engine: PageEngine,
  html: string,
  signal?: AbortSignal,
): Promise<PrintedPage> {
  let disposeContext: (() => Promise<unknown>) | undefined
  async function createContext(browser: Session) {
    signal?.throwIfAborted()
    const { browserContextId } = await browser.send('Target.createBrowserContext', { disposeOnDetach: true })
    disposeContext = () => browser.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
    signal?.throwIfAborted()
    const allow = (name: string) =>
      browser
        .send('Browser.setPermission', {
          permission: { name },
          setting: 'granted',
          origin: address,
          browserContextId,
        })
        .catch(() => {})
    await Promise.all(networkPermissions.map(allow))
    return browserContextId
  }
  const end = () => disposeContext?.()
  signal?.addEventListener('abort', end)
  let timer: NodeJS.Timeout | undefined
  try {
    signal?.throwIfAborted()
    const { session, targetId } = await engine.open(createContext)
    engine.listen(targetId, keepsEngine)
    const loaded = openOwnPage(session, address, html, [
      { name: 'Content-Security-Policy', value: "script-src 'none'" },
    ])
    // A page that was stopped reports no load.
    const stopped = new Promise((resolve, reject) => {
      timer = setTimeout(() => session.send('Page.stopLoading').then(resolve, reject), LOADING_TIMEOUT_MS)
    })
    await Promise.race([loaded, stopped])
    const { result } = await session.send('Runtime.evaluate', {
      expression: countMissingPictures,
      awaitPromise: true,
      returnByValue: true,
    })
    await session.send('Runtime.evaluate', { expression: fitTables })
    const { data: pdf } = await session.send('Page.printToPDF', {
      ...a4,
      printBackground: true,
      preferCSSPageSize: true,
      marginTop: 0,
      marginRight: 0,
      marginBottom: 0,
      marginLeft: 0,
    })
    return { pdf, missingPictures: result.value }
  } catch (error) {
    signal?.throwIfAborted()
    throw error
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', end)
    await end()
  }
}
