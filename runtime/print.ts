import { networkPermissions } from './engine/network-permissions'
import { openOwnPage } from './view/own-page'
import type { PageEngine } from './view/page-engine'

/** On an `https:` page, the engine would request `http:` pictures over HTTPS, which their servers may not offer. */
const address = 'http://print.velmora.localhost/'
const a4 = { paperWidth: 210 / 25.4, paperHeight: 297 / 25.4 }

/** Resolves when all fonts and images have loaded or failed. */
const whenComplete = `Promise.all([
  document.fonts.ready,
  ...Array.from(document.images, image => image.decode().catch(() => {})),
])`

/** Prints self-contained HTML in a page that shares nothing with the web views. Its scripts do not run. */
export async function printToPdf(
  engine: PageEngine,
  html: string,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  signal?.throwIfAborted()
  const { browser } = (await engine.start()).connection
  const { browserContextId } = await browser.send('Target.createBrowserContext', { disposeOnDetach: true })
  const end = () => browser.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
  const allow = (name: string) =>
    browser
      .send('Browser.setPermission', {
        permission: { name },
        setting: 'granted',
        origin: address,
        browserContextId,
      })
      .catch(() => {})
  signal?.addEventListener('abort', end)
  try {
    signal?.throwIfAborted()
    await Promise.all(networkPermissions.map(allow))
    const { session } = await engine.open(browserContextId)
    await openOwnPage(session, address, html, [
      { name: 'Content-Security-Policy', value: "script-src 'none'" },
    ])
    await session.send('Runtime.evaluate', { expression: whenComplete, awaitPromise: true })
    const { data } = await session.send('Page.printToPDF', {
      ...a4,
      printBackground: true,
      preferCSSPageSize: true,
      marginTop: 0,
      marginRight: 0,
      marginBottom: 0,
      marginLeft: 0,
    })
    return Buffer.from(data, 'base64')
  } catch (error) {
    signal?.throwIfAborted()
    throw error
  } finally {
    signal?.removeEventListener('abort', end)
    await end()
  }
}
