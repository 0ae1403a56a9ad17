import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { openBareBrowser } from './support/bare-browser'
import { median } from './support/figures'
import { report } from './support/report'
import { SCALES, VIEW, withWebView } from './support/web-view-window'

const KEYS = 60

/** A chat page whose input field changes colour on every key press. */
const chat = `<!doctype html><style>
  body { margin: 0; height: 100vh; overflow: hidden; font: 16px/24px sans-serif }
  textarea { position: fixed; left: 300px; top: 680px; width: 680px; height: 80px }
</style>
<p style="margin: 0">${'问：家用净水器哪个牌子好？答：要看滤芯寿命、出水速度和售后服务。'.repeat(60)}</p>
<textarea autofocus oninput="style.background = (isDark = !isDark) ? '#000' : '#fff'"></textarea>
<script>isDark = false; document.querySelector('textarea').focus()</script>`

/** Measures the time from a key press in a web view until its effect is painted. */
export default async function keyToPaint() {
  for (const scale of SCALES) await measureAt(scale)
}

async function measureAt(scale: number) {
  await withWebView(chat, scale, async (page, desktop) => {
    // Detect when the field's colour changes in the web view's image.
    await page.evaluate(() => {
      const draw = CanvasRenderingContext2D.prototype.drawImage
      let colour = 255
      CanvasRenderingContext2D.prototype.drawImage = function (...args: any) {
        draw.apply(this, args)
        const [red] = this.getImageData(900 * devicePixelRatio, 740 * devicePixelRatio, 1, 1).data
        if (Math.abs(red - colour) > 100) globalThis.changed?.()
        colour = red
      }
    })
    const inView = await medianOf(page)
    const {
      child,
      browser,
      page: bare,
    } = await openBareBrowser(
      `data:text/html;charset=utf-8,${encodeURIComponent(chat)}`,
      join(desktop.folder, 'bare'),
      desktop.display,
    )
    await bare.evaluate(() => addEventListener('input', () => globalThis.changed?.()))
    const inWindow = await medianOf(bare)
    await Promise.all([new Promise(done => child.on('exit', done)), browser.close()])
    report(
      `key press to paint in a web view of ${VIEW.width} × ${VIEW.height} at scale ${scale}`,
      `${inView} ms in ${await page.browser().version()}`,
    )
    report('the same page in a plain browser window', `${inWindow} ms`)
  })
}

async function medianOf(page: Page) {
  const times: number[] = []
  for (let i = 0; i < KEYS; i++) {
    await page.evaluate(() => {
      globalThis.painted = new Promise(resolve => {
        globalThis.changed = () => {
          // A message posted from the animation frame callback arrives after the frame has been painted.
          requestAnimationFrame(() => {
            const { port1, port2 } = new MessageChannel()
            port1.onmessage = () => resolve(performance.timeOrigin + performance.now())
            port2.postMessage(0)
          })
        }
      })
    })
    const start = performance.timeOrigin + performance.now()
    await page.keyboard.press('a')
    times.push((await page.evaluate(() => globalThis.painted)) - start)
    await delay(200 + Math.random() * 100)
  }
  return median(times)
}

declare global {
  var painted: Promise<number>
  var changed: (() => void) | undefined
}
