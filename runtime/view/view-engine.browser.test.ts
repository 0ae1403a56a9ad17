import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../engine/find-browser.mjs'
import type { WebView, WebViewEvents } from '../types'
import type { PageHost, PageResponse } from '../window/private-channel'
import { createViewEngine } from './'
import {
  type Box,
  type ElementMessage,
  type FromElement,
  type Picture,
  pictureHeader,
  picturePath,
  type RuntimeMessage,
} from './messages'

const profileFolder = mkdtempSync(join(tmpdir(), 'velmora-views-'))
const start = (switches = {}, idleLimitMs = 60_000) =>
  createViewEngine({
    browser: findBrowser()!,
    profileFolder,
    switches,
    crashDumpsPath: join(profileFolder, 'dumps'),
    userAgent: () => 'Mozilla/5.0 Trial',
    idleLimitMs,
    openFiles: async () => [],
    onStrayAddress() {},
    onCertificateError() {},
  })

let engine = start()
let site: Server
let base: string
const requested: string[] = []
const signedIn: (string | undefined)[] = []

const askOften = 'Array.from({ length: 200 }, () => confirm()).at(-1)'
const pages: Record<string, string> = {
  '/detour': '<script>location.replace("/end")</script>',
  '/links': '<a href="/end" id="link">link</a><a href="/pop-up" target="_blank" id="pop-up">pop-up</a>',
  '/asks': '<script>answer = confirm("?"); document.title = "answered " + answer</script>',
  '/both-ask': `<iframe src="OTHER/frame-asks"></iframe>
    <script>onmessage = ({ data }) => { document.title = data ?? ${askOften} }</script>`,
  '/frame-asks': `<script>
    top.postMessage(null, '*')
    setTimeout(() => top.postMessage('frame ' + ${askOften}, '*'))
  </script>`,
  '/framed': '<iframe src="OTHER/opens-app" style="position: fixed; inset: 0"></iframe>',
  '/opens-app': '<a href="weixin://dl/login" target="_top" style="position: fixed; inset: 0"></a>',
  '/form':
    '<form method="post" style="margin: 200px"><input autofocus oninput="value[1] && form.submit()"></form>',
  '/never': '<img src="/silence">',
  '/sizes': `<body style="margin: 0; height: 100vh; overflow: hidden"><textarea autofocus></textarea><script>
    const sizes = new Set()
    const look = () => sizes.add([innerWidth, innerHeight].join())
    onresize = look
    setInterval(look)
  </script>`,
  '/growing': `<textarea autofocus style="height: 40px" oninput="style.height = value[1] ? '80px' : '40px'"></textarea>`,
  '/green': `<body style="margin: 0; height: 100vh; overflow: hidden; background: rgb(0, 160, 0)">
    <textarea autofocus style="position: fixed; inset: 450px 300px 70px"></textarea>`,
}

beforeAll(async () => {
  site = createServer((request, reply) => {
    if (request.url !== '/favicon.ico') requested.push(request.url!)
    if (request.url === '/end') signedIn.push(request.headers.cookie)
    if (request.url === '/silence') return
    reply.setHeader('Content-Type', 'text/html; charset=utf-8')
    if (request.url === '/sign-in') reply.setHeader('Set-Cookie', 'user=wang; Max-Age=1000; HttpOnly')
    if (request.url === '/sign-in-once') reply.setHeader('Set-Cookie', 'once=wang; HttpOnly')
    if (request.url === '/sent-on') reply.writeHead(302, { Location: 'velmora://auth/callback?code=1' })
    const body = pages[request.url!]?.replace('OTHER', base.replace('127.0.0.1', 'localhost')) ?? 'text'
    reply.end(`<title>页面 ${request.url}</title>${body}`)
  }).listen(0, '127.0.0.1')
  await new Promise(done => site.on('listening', done))
  base = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
})

afterAll(async () => {
  await engine.close()
  site.closeAllConnections()
  site.close()
  rmSync(profileFolder, { recursive: true, force: true, maxRetries: 5 })
})

/** Opens a view the way a `<web-view>` element does. */
async function openView(url = 'about:blank', ratio = 1) {
  const size = { width: 900, height: 600, ratio, screen: { width: 1366, height: 768 } }
  let toRuntime!: (message: ElementMessage) => void
  let received = (_: RuntimeMessage) => {}
  let reply!: (path: string) => Promise<PageResponse>
  const page: PageHost = {
    addScript: async () => {},
    serveRequests(_, served) {
      reply = served
    },
    onDocumentGone: () => () => {},
    privateChannel: () => ({
      send: value => received(value as RuntimeMessage),
      on: listener => {
        toRuntime = listener
        return () => {}
      },
    }),
  }
  await engine.equip(page)
  const view = await new Promise<WebView>(resolve => {
    received = ({ message }) => message.type === 'opened' && resolve(engine.webViews.get(message.id)!)
    toRuntime({ element: 1, message: { type: 'open', url, size } })
  })
  opened.push(() => toRuntime({ element: 1, message: { type: 'close' } }))
  let caret: Box | undefined
  received = ({ message }) => {
    if (message.type === 'caret') caret = message.box
  }
  return Object.assign(view, {
    caret: () => caret,
    tell: (message: FromElement) => toRuntime({ element: 1, message }),
    nextPicture: () => reply(`${picturePath}1`),
  })
}
const opened: (() => void)[] = []
afterEach(() => {
  for (const close of opened.splice(0)) close()
})

const next = <E extends keyof WebViewEvents>(view: WebView, event: E) =>
  new Promise<WebViewEvents[E]>(resolve => {
    const off = view.on(event, value => {
      off()
      resolve(value)
    })
  })

async function evaluate(view: WebView, expression: string) {
  await view.debugger.attach()
  const { result } = await view.debugger.send('Runtime.evaluate', { expression, userGesture: true })
  await view.debugger.detach()
  return result.value
}

test('a load follows redirects, or rejects with the reason', async () => {
  const view = await openView()
  await view.load(`${base}/detour`)
  expect([view.url, view.title, view.isLoading, view.canGoBack()]).toEqual([
    `${base}/end`,
    '页面 /end',
    false,
    false,
  ])
  await view.load(`${base}/links`)
  view.goBack()
  await next(view, 'didFinishLoad')
  expect([view.url, view.canGoBack(), view.canGoForward()]).toEqual([`${base}/end`, false, true])
  await view.load(`${base}/links`)
  await view.clearHistory()
  expect(view.canGoBack()).toBe(false)
  await evaluate(view, 'history.pushState(null, "", "/chat")')
  await expect.poll(() => [view.url, view.canGoBack()]).toEqual([`${base}/chat`, true])
  view.goBack()
  await expect.poll(() => [view.url, view.canGoBack()]).toEqual([`${base}/links`, false])

  const failed = next(view, 'didFailLoad')
  await expect(view.load('http://127.0.0.1:9999/x')).rejects.toMatchObject({
    failure: { code: -102, description: 'ERR_CONNECTION_REFUSED', url: 'http://127.0.0.1:9999/x' },
  })
  expect(await failed).toMatchObject({ code: -102, isMainFrame: true })
  expect(view.url).toBe('http://127.0.0.1:9999/x')
  await expect.poll(view.canGoBack).toBe(true)
  view.goBack()
  await next(view, 'didFinishLoad')
  expect(view.url).toBe(`${base}/links`)
  await expect(view.load('nonsense')).rejects.toMatchObject({ failure: { code: -300 } })
  const left = next(view, 'didFailLoad')
  await evaluate(view, 'location.href = "http://127.0.0.1:9999/y"')
  expect(await left).toMatchObject({ code: -102, url: 'http://127.0.0.1:9999/y' })

  const first = view.load(`${base}/never`)
  const second = view.load(`${base}/asks`)
  await expect(first).rejects.toMatchObject({ failure: { code: -3 } })
  await second
  expect(view.title).toBe('answered false')
})

test('an address with a fragment is loaded again, unless the user wants to stay on the page', async () => {
  const view = await openView()
  const url = `${base}/end#/chat/1`
  await view.load(url)
  await evaluate(view, 'isOld = true; onbeforeunload = event => event.preventDefault()')
  view.confirmLeave = async () => false
  await expect(view.load(url)).rejects.toMatchObject({ failure: { code: -3 } })
  expect(await evaluate(view, 'globalThis.isOld')).toBe(true)
  view.confirmLeave = async () => true
  await view.load(url)
  expect([view.url, await evaluate(view, 'globalThis.isOld')]).toEqual([url, undefined])
})

test('listeners can cancel navigations, and pop-ups are denied', async () => {
  const view = await openView()
  await view.load(`${base}/links`)
  const stop = view.on('willNavigate', e => e.preventDefault())
  const refused = next(view, 'willNavigate')
  await evaluate(view, 'link.click()')
  expect((await refused).url).toBe(`${base}/end`)
  stop()

  requested.length = 0
  const popUp = next(view, 'newWindow')
  await evaluate(view, 'document.getElementById("pop-up").click()')
  expect(await popUp).toEqual({ kind: 'tab', url: `${base}/pop-up` })
  expect(await evaluate(view, 'document.visibilityState')).toBe('visible')

  view.on('willRedirect', e => e.preventDefault())
  const redirect = next(view, 'willRedirect')
  await evaluate(view, 'location.href = "/sent-on"')
  expect((await redirect).url).toBe('velmora://auth/callback?code=1')
  expect(view.url).toBe(`${base}/links`)
  expect(requested).toEqual(['/sent-on'])

  const application = next(view, 'willNavigate')
  await evaluate(view, 'location.href = "velmora://auth/callback?code=2"')
  expect((await application).url).toBe('velmora://auth/callback?code=2')
})

test('a page and its frame of another site can ask for confirmation at the same time', async () => {
  const view = await openView(`${base}/both-ask`)
  await expect.poll(() => view.title, { timeout: 20_000 }).toBe('frame false')
})

test('the page comes back when its frame of another site sends it to a native application', async () => {
  const view = await openView()
  await view.load(`${base}/framed`)
  const events: string[] = []
  view.on('didFailLoad', () => events.push('failed'))
  view.on('didFinishLoad', () => events.push('loaded'))
  await view.debugger.attach()
  let hasLeft = false
  view.debugger.onEvent(method => (hasLeft ||= method === 'Page.frameStartedLoading'))
  await view.debugger.send('Page.enable')
  // Clicks reach the frame only once it has been drawn.
  const click = async () => {
    for (const type of hasLeft ? [] : ['mousePressed', 'mouseReleased'])
      await view.debugger.send('Input.dispatchMouseEvent', {
        type,
        x: 50,
        y: 50,
        button: 'left',
        clickCount: 1,
      })
    return hasLeft
  }
  await expect.poll(click, { timeout: 20_000, interval: 300 }).toBe(true)
  await expect.poll(() => events, { timeout: 20_000 }).toEqual(['loaded'])
  expect([view.url, view.title]).toEqual([`${base}/framed`, '页面 /framed'])
})

test.each(['', 'alert()'])('a page whose script never ends can be left: %s', async work => {
  const view = await openView()
  await view.load(`${base}/end`)
  for (const leave of [() => view.load(`${base}/links`), () => view.reload(), () => view.goBack()]) {
    await evaluate(view, `void setTimeout(() => { for (;;) { ${work} } })`)
    const loaded = next(view, 'didFinishLoad')
    await leave()
    await loaded
  }
  expect(view.url).toBe(`${base}/end`)
})

test('a page stays usable when typing submits its form', async () => {
  const view = await openView()
  view.tell({ type: 'seen', isSeen: true })
  await view.load(`${base}/form`)
  // The field receives the focus only with the first rendered frame, which can follow the load event.
  const state = '[document.activeElement.localName, document.activeElement.value, innerWidth].join()'
  // The navigation has to overtake the screenshot of the field, which it does only some of the time.
  for (let round = 0; round < 6; round++) {
    await expect.poll(() => evaluate(view, state), { timeout: 10_000 }).toBe('input,,900')
    view.tell({ type: 'insert', text: '灯' })
    await expect.poll(() => evaluate(view, state), { timeout: 10_000 }).toBe('input,灯,900')
    const loaded = next(view, 'didFinishLoad')
    view.tell({ type: 'insert', text: '。' })
    await loaded
  }
})

test('a page has the size of its view while its user types, also when a debugger comes and goes or a view is resized', async () => {
  const other = await openView(`${base}/end`)
  const view = await openView()
  view.tell({ type: 'seen', isSeen: true })
  await view.load(`${base}/sizes`)
  await expect.poll(() => evaluate(view, 'document.activeElement.localName')).toBe('textarea')
  await evaluate(view, 'sizes.clear()')
  for (let i = 0; i < 20; i++) {
    view.tell({ type: 'insert', text: '灯' })
    await delay(i * 10)
    if (i % 2) await evaluate(view, '')
  }
  expect(await evaluate(view, '[document.activeElement.value.length, ...sizes].join(" ")')).toBe('20 900,600')

  const resizeWhileTyping = async (width: number, ratio: number) => {
    view.tell({ type: 'insert', text: '灯' })
    await delay(10)
    const size = { width, height: 600, ratio, screen: { width: 1366, height: 768 } }
    view.tell({ type: 'resize', size })
    // At a fractional scale the engine rounds the size up.
    await expect.poll(async () => Math.abs((await evaluate(view, 'innerWidth')) - width)).toBeLessThan(ratio)
  }
  for (const width of [800, 700]) await resizeWhileTyping(width, 1)
  expect(await evaluate(other, '[innerWidth, innerHeight].join()')).toBe('900,600')
  for (const width of [603, 523, 603, 523]) await resizeWhileTyping(width, 1.25)
})

test('the view knows the size of a field that its page resizes with its text', async () => {
  const view = await openView()
  view.tell({ type: 'seen', isSeen: true })
  await view.load(`${base}/growing`)
  await expect.poll(() => evaluate(view, 'document.activeElement.localName')).toBe('textarea')
  view.tell({ type: 'insert', text: '\n灯' })
  await expect.poll(() => view.caret()?.height).toBe(80)
  await evaluate(view, 'document.activeElement.setSelectionRange(1, 1)')
  const press = { type: 'down', key: 'Backspace', code: 'Backspace', keyCode: 8 } as const
  view.tell({ type: 'key', press: { ...press, location: 0, modifiers: 0, isRepeat: false } })
  await expect.poll(() => view.caret()?.height).toBe(40)
})

test('while the user types into a field, every picture shows the rest of the page as it is', async () => {
  const view = await openView()
  const pictures: string[] = []
  const watch = async () => {
    for (;;) {
      const { body, headers } = await view.nextPicture()
      const { kind }: Picture = JSON.parse(headers[pictureHeader])
      if (kind !== 'patch') pictures.push(Buffer.from(body).toString('base64'))
    }
  }
  // Rejects when the view is closed.
  watch().catch(() => {})
  view.tell({ type: 'seen', isSeen: true })
  await view.load(`${base}/green`)
  await expect.poll(() => evaluate(view, 'document.activeElement.localName')).toBe('textarea')
  await expect.poll(() => pictures.length).toBeGreaterThan(0)
  pictures.length = 0
  for (let i = 0; i < 60; i++) {
    view.tell({ type: 'insert', text: '灯' })
    await delay(60 + (i % 10) * 20)
  }
  await expect.poll(() => pictures.length).toBeGreaterThan(5)

  const coloursIn = async (pictures: string[]) => {
    const context = new OffscreenCanvas(900, 600).getContext('2d')!
    const colours = new Set<string>()
    for (const picture of pictures) {
      const bytes = Uint8Array.from(atob(picture), character => character.charCodeAt(0))
      context.drawImage(await createImageBitmap(new Blob([bytes])), 0, 0, 900, 600)
      for (const [x, y] of [
        [100, 100],
        [450, 300],
        [800, 580],
      ]) {
        // JPEG changes a colour slightly.
        const colour = [...context.getImageData(x, y, 1, 1).data].map(value => 10 * Math.round(value / 10))
        colours.add(colour.slice(0, 3).join())
      }
    }
    document.title = [...colours].join(' ')
  }
  await evaluate(view, `void (${coloursIn})(${JSON.stringify(pictures)})`)
  await expect.poll(() => view.title).toBe('0,160,0')
})

test('a debugger changes the page only while it is attached', async () => {
  const view = await openView(`${base}/end`, 2)
  await next(view, 'didFinishLoad')
  const size = '[innerWidth, innerHeight, devicePixelRatio].join()'
  const reasons: string[] = []
  view.debugger.onDetach(reason => reasons.push(reason))
  await view.debugger.attach()
  await view.debugger.send('Emulation.setDeviceMetricsOverride', {
    width: 500,
    height: 600,
    deviceScaleFactor: 0,
    mobile: false,
  })
  // Screenshots must not reset the overridden size.
  await view.capture()
  const picture = Buffer.from(await view.capture({ x: 0, y: 0, width: 40, height: 30 }))
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([80, 60])
  const { result } = await view.debugger.send('Runtime.evaluate', { expression: size })
  expect(result.value).toMatch(/^500,600/)
  await view.debugger.detach()
  expect(view.debugger.isAttached).toBe(false)
  await expect.poll(() => evaluate(view, size)).toBe('900,600,2')
  expect(reasons[0]).toBe('detached')
  const sharp = Buffer.from(await view.capture())
  expect([sharp.readUInt32BE(16), sharp.readUInt32BE(20)]).toEqual([1800, 1200])
})

test('a crashed page is reported and can load again; a killed engine destroys its views and restarts', async () => {
  const view = await openView(`${base}/end`)
  await next(view, 'didFinishLoad')
  const crashed = next(view, 'crashed')
  await view.debugger.attach()
  view.debugger.send('Page.crash').catch(() => {})
  expect((await crashed).reason).toBe('crashed')
  await view.load(`${base}/links`)
  expect(view.title).toBe('页面 /links')

  const order: string[] = []
  view.on('crashed', () => order.push('crashed'))
  requested.length = 0
  const slow = view.load(`${base}/silence`).catch(() => order.push('not loaded'))
  await expect.poll(() => requested).toContain('/silence')
  // `Page.crash` cannot be used here, because the engine holds back commands during a navigation.
  const pages = execFileSync('pgrep', ['-f', `type=renderer.*${profileFolder}`], { encoding: 'utf8' })
  for (const id of pages.trim().split('\n')) process.kill(Number(id), 'SIGKILL')
  await slow
  expect(order).toEqual(['crashed', 'not loaded'])

  const end = Promise.all([next(view, 'crashed'), next(view, 'destroyed')])
  engine.kill()
  expect((await end)[0].reason).toBe('killed')
  expect([view.isDestroyed, engine.webViews.get(view.id)]).toEqual([true, undefined])
  const replacement = await openView()
  await replacement.load(`${base}/end`)
})

test('the engine runs only while a page needs it, and sign-ins outlast its end', async () => {
  await engine.close()
  const idleLimitMs = 700
  engine = start({}, idleLimitMs)
  const isRunning = () => spawnSync('pgrep', ['-f', `user-data-dir=${profileFolder}`]).status === 0
  const view = await openView()
  await view.load('about:blank')
  expect(isRunning()).toBe(false)
  await view.load(`${base}/sign-in-once`)
  await delay(2 * idleLimitMs)
  expect(view.url).toBe(`${base}/sign-in-once`)

  const other = await openView()
  const blank = await openView()
  for (let round = 0; round < 6; round++) {
    // The next calls come before, while and after the engine ends.
    await Promise.all([view.load('about:blank'), other.load('about:blank')])
    await delay(idleLimitMs - 50 + round * 50)
    const cookies = engine.partition.cookies(base)
    await Promise.all([view.load(`${base}/end`), evaluate(blank, '1'), other.load(`${base}/links`)])
    expect([view.title, other.title]).toEqual(['页面 /end', '页面 /links'])
    expect(await cookies).toMatchObject([
      { name: 'once', value: 'wang', httpOnly: true, domain: '127.0.0.1' },
    ])
  }
  await expect(other.load('http://127.0.0.1:9999/')).rejects.toThrow()
  await Promise.all([view.load('about:blank'), other.load('about:blank')])
  await expect.poll(isRunning, { timeout: 20_000 }).toBe(false)
  const size = { width: 800, height: 500, ratio: 1, screen: { width: 1366, height: 768 } }
  view.tell({ type: 'resize', size })
  await view.load(`${base}/end`)
  expect(await evaluate(view, '[innerWidth, innerHeight].join()')).toBe('800,500')
  expect(signedIn.at(-1)).toBe('once=wang')
})

test.runIf(process.platform === 'linux')(
  'the engine does not find the private keys of the user',
  async () => {
    await (await openView()).load(`${base}/end`)
    const processId = execFileSync('pgrep', ['-of', `user-data-dir=${profileFolder}`], { encoding: 'utf8' })
    const variables = readFileSync(`/proc/${processId.trim()}/environ`, 'utf8').split('\0')
    expect(variables).toContainEqual(expect.stringContaining(`HOME=${profileFolder}`))
  },
)

test.each([
  ['a view is opened', async () => (await openView()).load(`${base}/end`)],
  ['a document is printed', () => engine.printToPdf('<p>文字')],
])('an engine that no longer responds is replaced when %s', async (_, use) => {
  const stuck = await openView()
  await stuck.load(`${base}/end`)
  const processId = execFileSync('pgrep', ['-of', `user-data-dir=${profileFolder}`], { encoding: 'utf8' })
  process.kill(Number(processId), 'SIGSTOP')
  await use()
  expect(stuck.isDestroyed).toBe(true)
})

test('cookie changes are reported, and cookies survive a restart', async () => {
  const view = await openView()
  const changes: string[] = []
  engine.partition.onCookieChanged(({ cookie, removed }) =>
    changes.push(`${removed ? 'removed' : 'set'} ${cookie.name}=${cookie.value}`),
  )
  await view.load(`${base}/sign-in`)
  await expect.poll(() => changes).toEqual(['set user=wang'])
  await evaluate(view, 'document.cookie = "theme=dark"')
  await expect.poll(() => changes.slice(1)).toEqual(['set theme=dark'])
  await evaluate(view, 'document.cookie = "theme=; max-age=0"')
  await expect.poll(() => changes.slice(2)).toEqual(['removed theme=dark'])
  await engine.close()
  await expect(engine.partition.cookies()).rejects.toThrow('closed')

  engine = start()
  const cookies = await engine.partition.cookies(`${base}/any`)
  expect(cookies).toMatchObject([{ name: 'user', value: 'wang', httpOnly: true, domain: '127.0.0.1' }])
  expect(await engine.partition.cookies('https://other.test/')).toEqual([])
})

test('HTML is printed on A4 without its scripts and without pictures that never arrive; an abort cancels the printing', async () => {
  await engine.close()
  // The printing takes longer than an unused engine is kept.
  engine = start({ 'host-resolver-rules': 'MAP pictures.test 127.0.0.1' }, 1000)
  const html = `<style>@page { margin: 2cm } p { break-after: page }</style><p>第一页<p>第二页
    <script>document.body.remove()</script><img src="http://pictures.test:${new URL(base).port}/picture">
    <img src="data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs="><img src="${base}/silence">`
  const printed = await engine.printToPdf(html)
  const pdf = Buffer.from(printed.pdf).toString('latin1')
  expect(printed.missingPictures).toBe(2)
  expect(pdf.match(/\/MediaBox \[0 0 59[45][.\d]* 84[12][.\d]*\]/g)).toHaveLength(2)
  expect(requested).toContain('/picture')
  const abort = new AbortController()
  const printing = engine.printToPdf(html, abort.signal)
  abort.abort(new Error('enough'))
  await expect(printing).rejects.toThrow('enough')
})

test('pages still open after many restarts on a scaled display', async () => {
  for (let restarts = 0; restarts < 6; restarts++) {
    await engine.close()
    engine = start()
    const view = await openView('about:blank', 2)
    await view.load(`${base}/end`)
    expect(await evaluate(view, '[innerWidth, innerHeight].join()')).toBe('900,600')
  }
})
