// A test application whose window holds a web view on a local site. Requests control the view, and its events are
// printed one per line.
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createApplication, type WebViewEvents } from '../../runtime'

const site = createServer((request, reply) => {
  reply.setHeader('Content-Type', 'text/html; charset=utf-8')
  if (request.url === '/callback')
    return reply.writeHead(302, { Location: 'velmora://auth/callback?code=7' }).end()
  reply.end(`<!doctype html><title>站点</title>
    <style>body { margin: 0; font: 20px/30px sans-serif } body > * { display: block; height: 40px; width: 400px }</style>
    <button id="button" onclick="document.body.style.background = 'rgb(0, 200, 0)'">press</button>
    <p id="text" style="margin: 0">家用净水器 choose a filter</p>
    <textarea id="field" style="box-sizing: border-box"></textarea>
    <a href="/pop-up" target="_blank">another window</a>
    <div style="height: 3000px"></div>
    <script>count = 0; setInterval(() => count++, 50)</script>`)
}).listen(0, '127.0.0.1')
await new Promise(done => site.on('listening', done))
const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`

const html = `<!doctype html><meta charset="utf-8"><title>试验</title>
<style>body { margin: 0 } web-view { width: 700px; height: 400px }</style>
<web-view src="${address}/"></web-view><input style="width: 300px">`

const application = createApplication()
application.userDataPath = process.env.VELMORA_USER_DATA_DIR!
application.appendSwitch('remote-debugging-port', '0')

const tell = (event: string, value?: object) => console.log([event, ...Object.values(value ?? {})].join(' '))
const told = ['newWindow', 'crashed', 'didFinishLoad'] as const

application.ipc.handle('listen', (_, id) => {
  for (const event of told)
    application.webViews
      .get(id as number)!
      .on<keyof WebViewEvents>(event, value => tell(event, value as object))
})
application.ipc.handle('evaluate', async (_, [id, expression]: any) => {
  const { debugger: page } = application.webViews.get(id)!
  await page.attach()
  const { result } = await page.send('Runtime.evaluate', { expression, returnByValue: true })
  await page.detach()
  return result.value
})
application.ipc.handle('count views', () => {
  const ids = Array.from({ length: 10 }, (_, id) => id)
  return ids.filter(id => application.webViews.get(id)).length
})
application.ipc.handle('open address', async () => {
  const window = await application.windows.open({
    width: 500,
    height: 400,
    content: { kind: 'address', url: `${address}/callback` },
  })
  window.on('willNavigate', event => {
    tell('willNavigate', { url: event.url, isRedirect: event.isRedirect })
    event.preventDefault()
    window.destroy()
  })
})
application.on('allWindowsClosed', () => application.quit())
await application.whenReady()
await application.windows.open({
  width: 900,
  height: 600,
  content: {
    kind: 'application',
    path: '/index.html',
    serve: async path => (path === '/index.html' ? { body: html, type: 'text/html' } : undefined),
    bridge: 'globalThis.host = runtimeHost',
  },
})
