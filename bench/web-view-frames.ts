/*
 * Shows an animated canvas in a web view and counts, over five seconds, how often the surrounding
 * window draws an image to a canvas. It then counts the window's own animation frames for as long,
 * which gives a rate to compare with. Both are repeated at each display scale in a fresh window.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { report } from './support/report'
import { SCALES, VIEW, withWebView } from './support/web-view-window'

const SECONDS = 5

/**
 * Forty bars, 20 pixels apart, fill the height of 800. They move 7 pixels per frame and wrap at
 * the right edge, so each frame differs from the last.
 */
const moving = `<!doctype html><body style="margin: 0; background: #fff">
<canvas width="${VIEW.width}" height="${VIEW.height}"></canvas>
<script>
  const context = document.querySelector('canvas').getContext('2d')
  frames = 0
  const draw = () => {
    frames++
    context.clearRect(0, 0, ${VIEW.width}, ${VIEW.height})
    for (let i = 0; i < 40; i++) context.fillRect((frames * 7 + i * 97) % ${VIEW.width}, i * 20, 60, 16)
    requestAnimationFrame(draw)
  }
  draw()
</script>`

/** Measures the frame rate of a web view that shows a continuously animated page. */
export default async function webViewFrames() {
  for (const scale of SCALES) await measureAt(scale)
}

async function measureAt(scale: number) {
  await withWebView(moving, scale, async page => {
    await page.evaluate(() => {
      const draw = CanvasRenderingContext2D.prototype.drawImage
      globalThis.drawn = 0
      // Replaced on the prototype, so canvases that already exist are counted too. The original
      // still runs with the same context and arguments, so the view keeps showing.
      CanvasRenderingContext2D.prototype.drawImage = function (...args: any) {
        draw.apply(this, args)
        globalThis.drawn++
      }
    })
    await delay(SECONDS * 1000)
    const drawn = await page.evaluate(() => globalThis.drawn)
    // Runs after the first count has been read, so the extra frame callbacks do not affect it.
    const own = await page.evaluate(
      seconds =>
        new Promise<number>(resolve => {
          let frames = 0
          const count = () => {
            frames++
            requestAnimationFrame(count)
          }
          count()
          setTimeout(() => resolve(frames), seconds * 1000)
        }),
      SECONDS,
    )
    report(
      `frames of a moving web view of ${VIEW.width} × ${VIEW.height} at scale ${scale}`,
      `${(drawn / SECONDS).toFixed(0)}/s in ${await page.browser().version()}`,
    )
    report('frames of the window itself', `${(own / SECONDS).toFixed(0)}/s`)
  })
}

/**
 * Only `var` adds a property to the type of `globalThis`.
 */
declare global {
  var drawn: number
}
