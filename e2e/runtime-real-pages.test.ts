import { existsSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { WebViewElement } from '../common/web-view-element'
import { buildProgram } from './support/build-program'
import { useDesktop } from './support/use-desktop'

/** Each of these used to open a dialog that nobody sees, write a file or replace the page. */
const intrusions = `<script>
  const embed = src => document.body.append(Object.assign(document.createElement('iframe'), { src, hidden: true }))
  const steps = [
    () => { location.href = 'weixin://dl/login' },
    () => { if (window === top) location.href = URL.createObjectURL(new Blob(['gone'], { type: 'text/html' })) },
    () => ['weixin://dl/probe', '/to-app', '/setup.exe'].forEach(embed),
    () => navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } }),
    () => navigator.credentials.create({ publicKey: {
      challenge: new Uint8Array(16), rp: { name: 'site' }, pubKeyCredParams: [{ type: 'public-key', alg: -7 }],
      user: { id: new Uint8Array(16), name: 'wang', displayName: 'wang' },
    } }),
    () => fetch('/password'),
    () => print(),
  ]
  onload = async () => {
    for (const step of steps) await Promise.resolve().then(step).catch(() => {})
    top.postMessage('done', '*')
  }
</script>`

const style = `<!doctype html><style>
  body { margin: 0 } body > :not(script, datalist, [hidden]) { display: block; box-sizing: border-box; width: 200px; height: 40px; margin: 0; border: 0 }
</style><body>`
const pages: Record<string, string> = {
  '/intrusive': `<input id=field><iframe hidden src="OTHER/intrusive-frame"></iframe>
    <script>done = 0; onmessage = () => done++</script>${intrusions}`,
  '/intrusive-frame': intrusions,
  '/login': `<p>登录</p><iframe src="OTHER/form" style="height: 300px; margin-left: 100px"></iframe>
    <script>onmessage = ({ data }) => { form = data }</script>`,
  'http://far.invalid/': '<img id=picture src=/picture>',
  'http://far.invalid/picture': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
  '/form': `<select id=area><option>+86<option>+852</select><input id=phone>
    <input id=slider type=range value=0><input id=city list=cities><button onclick="fetch('/session').then(report)"></button>
    <datalist id=cities><option>北京<option>上海</datalist>
    <script>
      const report = () => top.postMessage([area.value, phone.value, slider.value, city.value, document.cookie].join(), '*')
      onload = oninput = report
      phone.onfocus = () => top.postMessage('focused', '*')
    </script>`,
}
const replies: Record<string, [number, Record<string, string>]> = {
  '/to-app': [302, { location: 'weixin://dl/redirected' }],
  '/setup.exe': [200, { 'content-disposition': 'attachment' }],
  '/password': [401, { 'www-authenticate': 'Basic realm="site"' }],
  'http://far.invalid/': [200, { 'content-type': 'text/html', 'cache-control': 'max-age=1000' }],
  'http://far.invalid/picture': [200, { 'content-type': 'image/svg+xml', 'cache-control': 'no-store' }],
  '/session': [200, { 'set-cookie': 'user=wang; Max-Age=1000; SameSite=None; Secure' }],
}
const site = createServer(({ url = '', headers }, response) => {
  // As a proxy it gets the whole address.
  if (url.startsWith('http:') && headers['proxy-authorization'] !== `Basic ${btoa('wang:a b')}`)
    return response.writeHead(407, { 'proxy-authenticate': 'Basic realm="company"' }).end()
  if (replies[url]) return response.writeHead(...replies[url]).end(pages[url] ?? 'reply')
  response.setHeader('content-type', 'text/html; charset=utf-8')
  response.end(style + (pages[url] ?? '').replaceAll('OTHER', origin('other.localhost')))
})
const origin = (host: string) => `http://${host}:${(site.address() as AddressInfo).port}`

const program = await buildProgram('web-view')
const desktop = useDesktop(program)
let application: Awaited<ReturnType<typeof desktop.open>>
let id: number

async function start() {
  // In GNOME the engine would ignore the environment's proxy.
  const proxy = origin('wang:a%20b@127.0.0.1')
  application = await desktop.open({ http_proxy: proxy, XDG_CURRENT_DESKTOP: 'GNOME' })
  id = await application.page.evaluate(async () => {
    const view = document.querySelector<WebViewElement>('web-view')!
    // This size is no whole number of device pixels.
    Object.assign(view.style, { width: '703px', height: '401px' })
    while (!view.getTitle()) await new Promise(done => setTimeout(done, 20))
    return view.viewId
  })
}
async function stop() {
  await application.browser.disconnect()
  application.process.kill()
  await application.exited
}
beforeAll(async () => {
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  await start()
})
afterAll(async () => {
  await stop()
  site.close()
  rmSync(dirname(program), { recursive: true })
})

const inView = (expression: string) =>
  application.page.evaluate((id, expression) => host.invoke('evaluate', [id, expression]), id, expression)
const seenInView = (expression: string) => expect.poll(() => inView(expression))
const load = (path: string, site = origin('localhost')) =>
  application.page.$eval('web-view', (view, url) => (view as WebViewElement).loadURL(url), site + path)

test('at a scale of 125 % a still page ends with one picture of every device pixel', async () => {
  const { page } = application
  await page.evaluate(() => {
    const draw = CanvasRenderingContext2D.prototype.drawImage
    CanvasRenderingContext2D.prototype.drawImage = function (image: any, ...place: any) {
      draw.apply(this, [image, ...place] as any)
      const { canvas } = this
      const shownWidth = canvas.getBoundingClientRect().width * devicePixelRatio
      // The picture can be a pixel wider than the view.
      const isWhole = [canvas.width, shownWidth].every(width => Math.abs(width - image.width) < 2)
      lastDrawn = { at: Date.now(), isSharp: isWhole && image.width === place[2] && image.width >= 879 }
    }
  })
  await load('/still')
  await desktop.press('ctrl+plus', 'ctrl+plus')
  const atRest = () => page.evaluate(() => Date.now() - globalThis.lastDrawn?.at > 1500 && lastDrawn.isSharp)
  await expect.poll(atRest).toBe(true)
  const hasMouse = 'matchMedia("(hover: hover) and (pointer: fine)").matches'
  expect(await inView(`[devicePixelRatio, screen.width, ${hasMouse}]`)).toEqual([1.25, 1600, true])
})

test('a page that probes for apps, asks for passkeys and starts downloads still takes input and writes no file', async () => {
  await load('/intrusive')
  await seenInView('globalThis.done').toBe(2)
  await application.page.mouse.click(50, 20)
  await application.page.keyboard.type('ab')
  await seenInView('field.value').toBe('ab')

  await application.page.evaluate(() => navigator.clipboard.writeText('粘贴'))
  await desktop.press('shift+Insert')
  await seenInView('field.value').toBe('ab粘贴')
  expect(existsSync(join(desktop.folder, 'Downloads'))).toBe(false)
})

test('a login form in a frame of another site is filled in and stays signed in after a restart', async () => {
  const { page } = application
  const form = () => seenInView('globalThis.form')
  await load('/login')
  await form().toBe('+86,,0,,')
  // Clicks reach the frame only once it has been drawn.
  await expect.poll(() => page.mouse.click(150, 100).then(() => inView('form'))).toBe('focused')
  await page.keyboard.type('138')
  await form().toBe('+86,138,0,,')

  await page.mouse.move(108, 140)
  await page.mouse.down()
  // The pointer leaves the frame, as a hand on a slider does.
  let x = 350
  await expect.poll(() => page.mouse.move(x++, 30).then(() => inView('form'))).toBe('+86,138,100,,')
  await page.mouse.up()

  await page.mouse.click(150, 180)
  const suggestions = async () => (await page.$$('::-p-aria([role="listitem"])')).length
  await expect.poll(suggestions).toBe(2)
  await page.keyboard.type('上')
  await expect.poll(suggestions).toBe(1)
  await page.mouse.click(150, 215)
  await form().toBe('+86,138,100,上海,')
  expect(await suggestions()).toBe(0)

  await page.evaluate(() => {
    HTMLSelectElement.prototype.showPicker = function () {
      if (this.style.left !== '100px' || this.style.top !== '40px') return
      this.selectedIndex = 1 - this.selectedIndex
      this.dispatchEvent(new Event('change'))
    }
  })
  await page.mouse.click(150, 60)
  await form().toBe('+852,138,100,上海,')
  await page.keyboard.press('Space')
  await form().toBe('+86,138,100,上海,')
  await page.mouse.click(150, 220)
  await form().toMatch(/user=wang$/)

  await stop()
  await start()
  await load('/login')
  await form().toBe('+86,,0,,user=wang')
})

test('a proxy with a password is used, also by a picture whose page comes from the cache', async () => {
  const open = async () => {
    await load('/', 'http://far.invalid')
    await seenInView('globalThis.picture?.naturalWidth').toBe(9)
  }
  await open()
  await stop()
  await start()
  await open()
})

declare global {
  var host: import('../runtime/types').BridgeHost
  var lastDrawn: { at: number; isSharp: boolean }
}
