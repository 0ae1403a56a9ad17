import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildProgram } from './support/build-program'
import { remoteBrowserHost } from './support/remote-browser-host'
import { useDesktop } from './support/use-desktop'

const chatThatShows = (answer: string) => `<title>对话</title><p id=answer></p>
  <script>
    async function ask() {
      const { body } = await fetch('${answer}', { method: 'POST' })
      for await (const piece of body.pipeThrough(new TextDecoderStream())) answer.append(piece)
    }
  </script>`
/** Like real answers, much longer than the fields and buttons around it. */
const ANSWER = '看型号和滤芯的价格。'.repeat(5)
const pages: Record<string, string> = {
  '/ask': `<title>提问</title>
    <input id=plain value="旧的问题"> <input id=controlled value=old>
    <div id=rich contenteditable=true><p>旧的<b>问题</b></p></div>
    <button id=count onclick="this.value++" value=0>加一</button>
    <a id=elsewhere href=/other target=_blank>新窗口</a> <a id=on href=/other>下一页</a>
    <article></article>
    <script>
      controlled.oninput = () => { controlled.value = controlled.value.toUpperCase() }
      addEventListener('keydown', ({ key, keyCode, target }) => {
        const question = target.value ?? target.textContent
        const table = '<table><tr><th>问题</th><th>回答</th></tr><tr><td>' + question + '</td><td>${ANSWER}</td></tr></table>'
        if (key === 'Enter' && keyCode === 13) setTimeout(() => { document.querySelector('article').innerHTML = table }, 200)
      })
    </script>`,
  '/other': '<title>另一页</title><p>另一页的内容</p>',
  '/chat': chatThatShows('/answer'),
  '/slow-chat': chatThatShows('/answer-with-pause'),
  '/worker-chat': `<title>对话</title><p id=answer></p>
    <script>
      const worker = new Worker('/worker')
      worker.onmessage = ({ data }) => answer.append(data)
      const ask = () => worker.postMessage('问题')
    </script>`,
  '/socket-chat': `<title>对话</title><p id=answer></p>
    <script>
      const socket = new WebSocket(location.origin.replace('http', 'ws'))
      const opened = new Promise(resolve => { socket.onopen = resolve })
      socket.onmessage = ({ data }) => answer.append(data)
      const ask = () => opened.then(() => socket.send('问题'))
    </script>`,
  '/to-silence': '<title>入口</title><a id=silence href=/silence>下一页</a>',
  '/to-account': '<title>入口</title><a id=account href="ACCOUNT/dashboard">账户</a>',
}
const requests: string[] = []
let releaseHeldRequests: () => void
const released = new Promise<void>(resolve => (releaseHeldRequests = resolve))
const site = createServer(async ({ url, headers }, response) => {
  requests.push(`${url} ${headers.cookie ?? ''}`.trim())
  if (url === '/ask') response.setHeader('set-cookie', 'login=yes; max-age=1000')
  response.setHeader('content-type', 'text/html; charset=utf-8')
  if (url === '/held') await released
  if (url === '/silence') return
  if (url === '/answer') return void streamUntilCut(response)
  if (url === '/worker') {
    response.setHeader('content-type', 'text/javascript')
    return void response.end(`onmessage = async () => {
      const { body } = await fetch('/answer-with-pause', { method: 'POST' })
      for await (const piece of body.pipeThrough(new TextDecoderStream())) postMessage(piece)
    }`)
  }
  if (url === '/answer-with-pause') {
    await answerWithPause(text => response.write(text))
    return void response.end()
  }
  if (url === '/redirects') response.writeHead(302, { location: `${accountUrl()}/dashboard` })
  response.end(pages[url!.split('?')[0]]?.replace('ACCOUNT', accountUrl()))
})
site.on('upgrade', ({ headers }, socket) => {
  const accept = createHash('sha1').update(
    `${headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`,
  )
  socket.write(
    `HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept.digest('base64')}\r\n\r\n`,
  )
  const send = (text: string) => {
    const bytes = Buffer.from(text)
    socket.write(Buffer.concat([Buffer.of(0x81, bytes.length), bytes]))
  }
  socket.once('data', () => void answerWithPause(send)).on('error', () => {})
})
async function answerWithPause(send: (text: string) => void) {
  send('我先')
  await delay(1000)
  send('查一下。')
  await delay(2500)
  send('查到了。')
}
let cutConnection: () => void
function streamUntilCut(response: ServerResponse) {
  const writing = setInterval(() => response.write('字'), 50)
  cutConnection = () => {
    clearInterval(writing)
    response.socket!.resetAndDestroy()
  }
}
/** Stands in for the service, where the user is signed in. */
const account = createServer((_, response) => response.end('<title>我的账户</title>'))
const accountUrl = () => `http://127.0.0.1:${(account.address() as AddressInfo).port}`
const program = await buildProgram('embedded-page')
const desktop = useDesktop(program)
let application: Awaited<ReturnType<typeof desktop.open>>
let url: string

const start = async () => {
  application = await desktop.open({
    BUILT_PROGRAM: join(import.meta.dirname, '../out/main'),
    VELMORA_SERVICE_URL: accountUrl(),
  })
}
beforeAll(async () => {
  for (const server of [site, account]) await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  await start()
})
afterAll(() => {
  site.close()
  account.close()
  rmSync(dirname(program), { recursive: true })
})

const ask = (channel: string, value?: unknown) =>
  application.page.evaluate((channel, value) => host.invoke(channel, value), channel, value) as Promise<any>

const browser = remoteBrowserHost(ask)
const told = async (kind: string) => ((await ask('told')) as unknown[][]).filter(([first]) => first === kind)
const states = async () => (await told('status')).map(([, status]: any[]) => status.state)
const refOf = async (id: string) =>
  (await browser.agentSnapshot()).interactiveElements.find(element => element.id === id)!.ref
const inPage = <Result>(expression: string) => browser.evaluateInPage<Result>(`() => ${expression}`)

test.each([
  ['plain', '新的问题', '新的问题'],
  ['controlled', 'new', 'NEW'],
  ['rich', '新的问题', '新的问题'],
])('a question typed into the %s field is answered and extracted', async (id, text, question) => {
  await browser.ensureOpen(`${url}/ask`)
  const ref = await refOf(id)
  expect(await browser.agentType(ref, text)).toEqual({
    mode: 'replace',
    replaceDegraded: false,
    replaceFallback: 'cdp',
  })
  await browser.agentPressKey('Enter', ref)
  expect(await browser.agentWait('selector', 'article td')).toEqual({ success: true })
  const { markdown } = await browser.agentExtract()
  expect(markdown.replaceAll(/ +/g, ' ')).toBe(`| 问题 | 回答 |\n| --- | --- |\n| ${question} | ${ANSWER} |`)
})

test('a click reaches the page; a request for a new window is reported but not granted', async () => {
  expect(await browser.agentClick(await refOf('count'))).toMatchObject({ newTabOpened: false })
  expect(await browser.agentClick(await refOf('elsewhere'))).toMatchObject({ newTabOpened: true })
  expect(await inPage('[count.value, location.pathname]')).toEqual(['1', '/ask'])
  await browser.agentClick(await refOf('on'))
  await browser.agentWait('text', '另一页的内容')
  const hasOverlay = () => inPage('!!document.getElementById("__velmora_overlay")')
  await expect.poll(hasOverlay).toBe(true)
  await browser.goBack()
  await expect.poll(() => inPage('location.pathname')).toBe('/ask')
  await expect.poll(hasOverlay).toBe(true)
})

test('a picture is taken even if a navigation overtakes it', async () => {
  for (let i = 0; i < 2; i++) {
    await browser.ensureOpen(`${url}/ask`)
    await inPage('on.click()')
    expect(await browser.capturePage('manual')).toMatchObject({ base64: expect.stringMatching(/^iVBOR/) })
  }
})

test('a click counts, and the page can be handed back, while the next server does not answer', async () => {
  await browser.ensureOpen(`${url}/to-silence`)
  expect(await browser.agentClick(await refOf('silence'))).toMatchObject({ success: true })
  await browser.takeover()
  await browser.release()
  await browser.ensureOpen(`${url}/other`)
})

test('automation reaches the account pages neither by address nor by redirect, script or link', async () => {
  const address = `${accountUrl()}/dashboard`
  for (const refused of [address, address.replace('127.0.0.1', 'localhost'), `${url}/redirects`])
    await expect(browser.ensureOpen(refused)).rejects.toThrow()
  await browser.ensureOpen(`${url}/to-account`)
  await browser.agentClick(await refOf('account'))
  await inPage(`{ location = '${address}' }`)
  await browser.delay(1000)
  expect(await inPage('document.title')).toBe('入口')
})

test('Escape closes a dialog of the page', async () => {
  await inPage('document.body.appendChild(document.createElement("dialog")).showModal()')
  await browser.agentPressKey('Escape')
  expect(await inPage('document.querySelector("dialog").open')).toBe(false)
})

test('user input is blocked until the page is taken over; handing it back resolves the request', async () => {
  await browser.ensureOpen(`${url}/ask`)
  await ask('told')
  const [x, y] = await inPage<[number, number]>(
    '(({ x, y }) => [x + 5, y + 5])(count.getBoundingClientRect())',
  )
  const clicks = () => inPage('count.value')
  await application.page.mouse.click(x, y)
  await browser.agentWait('time', '', 300)
  expect(await clicks()).toBe('0')

  const handedBack = browser.requestTakeover('请登录')
  await expect.poll(() => told('takeover')).toEqual([['takeover', '请登录']])
  await browser.takeover()
  await application.page.mouse.click(x, y)
  await browser.delay(300)
  await browser.release()
  expect(await handedBack).toEqual({ success: true, currentUrl: `${url}/ask`, currentTitle: '提问' })
  expect(await clicks()).toBe('1')
})

test('each state is reported once, whoever controls the page', async () => {
  await browser.close()
  await ask('told')
  await browser.ensureOpen(`${url}/ask`)
  await browser.takeover()
  await browser.ensureOpen(`${url}/other`)
  await browser.close()
  expect(await states()).toEqual(['agent_control', 'agent_control', 'user_control', 'user_control', 'idle'])
})

test('a requested viewport persists across pages and is lifted while the user has control', async () => {
  await browser.updateContainerBounds({ left: 0, width: 1000, height: 700 })
  await browser.ensureOpen(`${url}/ask`)
  const size = () => inPage('[innerWidth, innerHeight]')
  await browser.setViewportOverride(600, 500)
  expect(await size()).toEqual([600, 700])
  await browser.ensureOpen(`${url}/other`)
  expect(await size()).toEqual([600, 700])
  await browser.takeover()
  expect((await browser.getStatus()).viewportOverride).toBeNull()
  await browser.release()
  expect((await browser.getStatus()).viewportOverride).toEqual({ width: 600, height: 500 })
  await browser.clearViewportOverride()
  await expect.poll(size).toEqual([1000, 700])
})

test('two concurrent waits for network idle each see every request', async () => {
  // Overlapping requests keep the network busy, however late the waits begin, until the test stops them.
  await inPage('{ busy = setInterval(() => fetch("/held", { cache: "no-store" }), 50) }')
  let isLongWaitOver = false
  const long = browser.agentWait('networkidle', '', 30_000).finally(() => (isLongWaitOver = true))
  expect(await browser.agentWait('networkidle', '', 2000)).toEqual({
    success: false,
    error: expect.stringMatching(/^网络未在 2000ms 内完全静默（当前待收包请求数: [1-9]\d*）$/),
  })
  await inPage('clearInterval(busy)')
  expect(isLongWaitOver).toBe(false)

  // The long wait must still hear of the requests' ends after the short one has stopped listening.
  releaseHeldRequests()
  expect(await long).toEqual({ success: true })
})

test('half an answer does not count as finished when the connection was lost', async () => {
  await browser.ensureOpen(`${url}/chat`)
  await inPage('void ask()')
  const finished = browser.waitForAnswer({ selector: '#answer', stableMs: 1000, maxWaitMs: 20_000 })
  const outcome = expect(finished).rejects.toThrow('网络中断，回答没有写完')
  await browser.agentWait('text', '字字字字字字字字字字字字字字字字')
  cutConnection()
  await outcome
})

test.each([
  ['response', '/slow-chat'],
  ['WebSocket', '/socket-chat'],
  ['worker', '/worker-chat'],
])('an answer does not count as finished during a pause of its %s', async (_, path) => {
  await browser.ensureOpen(url + path)
  await browser.expectAnswer()
  await inPage('void ask()')
  await browser.agentWait('text', '我先')
  expect(await browser.waitForAnswer({ selector: '#answer', stableMs: 1000, maxWaitMs: 20_000 })).toBe(true)
  expect(await inPage('answer.textContent')).toBe('我先查一下。查到了。')
})

test('the requests of a worker no longer keep the page busy once its answer is complete', async () => {
  await inPage('{ setInterval(ask, 50) }')
  expect(await browser.agentWait('networkidle', '', 2000)).toEqual({ success: true })
})

test('a lost connection that carried less than the answer does not matter, also after a longer answer', async () => {
  await browser.ensureOpen(`${url}/chat`)
  await inPage('{ answer.textContent = "长的回答".repeat(60) }')
  await browser.waitForAnswer({ selector: '#answer', stableMs: 100, maxWaitMs: 20_000 })
  await browser.ensureOpen(`${url}/chat?question`)
  await inPage('{ answer.textContent = "短的回答".repeat(50); fetch("/answer").then(reply => reply.text()) }')
  const finished = browser.waitForAnswer({ selector: '#answer', stableMs: 1000, maxWaitMs: 20_000 })
  await delay(700)
  cutConnection()
  expect(await finished).toBe(true)
})

test('in a minimised window a wait still polls every 100 ms', async () => {
  await ask('window', 'minimize')
  await inPage('{ setTimeout(() => { document.body.append("终于"); addedAt = Date.now() }, 600) }')
  expect(await browser.agentWait('text', '终于')).toEqual({ success: true })
  expect(await inPage('Date.now() - addedAt')).toBeLessThan(400)
  await ask('window', 'restore')
})

test('a new view replaces one whose process has crashed', async () => {
  await ask('told')
  browser.sendCdpCommand('Page.crash').catch(() => {})
  await expect.poll(states).toContain('idle')
  await browser.ensureOpen(`${url}/other`)
  expect(await inPage('document.title')).toBe('另一页')
  expect(await application.page.evaluate(() => crashes)).toBe(1)
})

test('sign-ins survive a restart', async () => {
  await browser.ensureOpen(`${url}/ask`)
  await application.browser.disconnect()
  application.process.kill('SIGTERM')
  await application.exited
  await start()
  requests.length = 0
  await browser.ensureOpen(`${url}/other`)
  expect(requests).toContain('/other login=yes')
})

declare global {
  var host: import('../runtime/types').BridgeHost
  var crashes: number
}
