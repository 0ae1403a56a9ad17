/*
 * Builds the `web-view` program, starts it on a desktop of the wanted scale, loads the HTML into
 * its view and then hands the page to the caller's work. If any of this fails after the window
 * opens, the process still ends before the desktop stops and the built folder is deleted.
 */
import { rmSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Page } from 'puppeteer-core'
import type { WebViewElement } from '../../common/web-view-element'
import { buildProgram } from '../../e2e/support/build-program'
import { Desktop } from '../../e2e/support/desktop'

export const VIEW = { width: 1280, height: 800 }
/** The display scales to measure at. Most laptops use the second. */
export const SCALES = [1, 1.25]

/** Shows the HTML in a fully visible web view and runs `work` on the page that contains the view. */
export async function withWebView(
  html: string,
  scale: number,
  work: (page: Page, desktop: Desktop) => Promise<void>,
) {
  const program = await buildProgram('web-view')
  const desktop = new Desktop('', program)
  await desktop.start({ width: 1600 * scale, height: 1000 * scale, scale })
  const application = await desktop.open()
  try {
    const ratio = await application.page.evaluate(() => devicePixelRatio)
    if (ratio !== scale) throw new Error(`The window has scale ${ratio} instead of ${scale}`)
    // Sizes here are physical pixels: at scale 1.25 the window gets 1650 × 1075, which is 1320 ×
    // 860 in CSS pixels and leaves room around the view of 1280 × 800.
    desktop.xdotool('getactivewindow', 'windowsize', '--sync', `${1320 * scale}`, `${860 * scale}`)
    await application.page.evaluate(
      async (url, { width, height }) => {
        const view = document.querySelector<WebViewElement>('web-view')!
        Object.assign(view.style, { width: `${width}px`, height: `${height}px` })
        while (!view.viewId) await new Promise(done => setTimeout(done, 20))
        // Listens before loading starts, so that a quick load cannot finish unnoticed.
        const loaded = new Promise(done => view.addEventListener('did-finish-load', done))
        view.loadURL(url)
        await loaded
        view.focus()
        await new Promise(done => setTimeout(done, 1000))
      },
      `data:text/html;charset=utf-8,${encodeURIComponent(html)}`,
      VIEW,
    )
    await work(application.page, desktop)
  } finally {
    application.process.kill()
    await application.exited
    await desktop.stop()
    rmSync(dirname(program), { recursive: true })
  }
}
