import { rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { WebViewElement } from '../common/web-view-element'
import { buildProgram } from './support/build-program'
import { hasPinyin, startPinyin } from './support/input-method'
import { remoteBrowserHost } from './support/remote-browser-host'
import { useDesktop } from './support/use-desktop'

/** Works with a page by the ids of its elements. */
interface Visitor {
  click(id: string): Promise<unknown>
  type(id: string, text: string): Promise<unknown>
  press(key: string): Promise<unknown>
  scroll(pixels: number): Promise<unknown>
}

/** Chat and content sites behave in these ways. Each page tells its outcome as `result`. */
const habits: Record<string, { page: string; visit(visitor: Visitor): Promise<unknown>; result: unknown }> = {
  'a text area that sends on Enter': {
    page: `<textarea id=ask></textarea><script>
      ask.onkeydown = e => { if (e.key === 'Enter' && !e.shiftKey) { e.preventDefault(); result = ask.value; ask.value = '' } }
    </script>`,
    visit: async ({ type, press }) => [await type('ask', 'which filter?'), await press('Enter')],
    result: 'which filter?',
  },
  'an editor that draws its own text': {
    page: `<div id=ask contenteditable=true></div><script>
      result = ''
      ask.onbeforeinput = e => { e.preventDefault(); ask.textContent = result += e.data ?? '' }
    </script>`,
    visit: ({ type }) => type('ask', 'filter'),
    result: 'filter',
  },
  'a composer in an open component': {
    page: `<chat-box></chat-box><script>
      customElements.define('chat-box', class extends HTMLElement {
        constructor() {
          super()
          const root = this.attachShadow({ mode: 'open' })
          root.innerHTML = '<input id=ask placeholder=问题><button id=send>发送</button>'
          root.querySelector('#send').onclick = () => { window.result = root.querySelector('#ask').value }
        }
      })
    </script>`,
    visit: async ({ type, click }) => [await type('ask', 'in here'), await click('send')],
    result: 'in here',
  },
  'a login form that waits for the agreement': {
    page: `<form onsubmit="result = user.value + password.value; return false">
      <input id=user><input id=password type=password>
      <input id=agree type=checkbox onchange="enter.disabled = !agree.checked"><button id=enter disabled>登录</button>
    </form>`,
    visit: async ({ type, click }) => {
      await type('user', 'wang')
      await type('password', '-8')
      await click('agree')
      await click('enter')
    },
    result: 'wang-8',
  },
  'a code with one field for each digit': {
    page: `<div oninput="event.target.nextElementSibling?.focus(); result = [...this.children].map(e => e.value).join('')">
      <input id=first maxlength=1><input id=second maxlength=1></div>`,
    visit: async ({ type }) => [await type('first', '4'), await type('second', '2')],
    result: '42',
  },
  'a menu without a single button': {
    page: `<div id=model style="cursor: pointer" onmousedown="list.hidden = false">模型</div>
      <div id=list hidden><div id=deep style="cursor: pointer" onmousedown="result = '深度思考'">深度思考</div></div>`,
    visit: async ({ click }) => [await click('model'), await click('deep')],
    result: '深度思考',
  },
  'a dialog that Escape closes': {
    page: `<dialog id=notice onclose="result = 'closed'"><button>知道了</button></dialog><button id=open onclick="notice.showModal()">公告</button>`,
    visit: async ({ click, press }) => [await click('open'), await press('Escape')],
    result: 'closed',
  },
  'a button that copies the answer': {
    page: `<button id=copy onclick="navigator.clipboard.writeText('答').then(() => { result = 'copied' })">复制</button>`,
    visit: ({ click }) => click('copy'),
    result: 'copied',
  },
  'an answer that arrives piece by piece': {
    page: `<button id=send onclick="new EventSource('/answer').onmessage = e => { result = (window.result ?? '') + e.data }">发送</button>`,
    visit: ({ click }) => click('send'),
    result: '滤芯寿命',
  },
  'a send button that waits for input events': {
    page: `<textarea id=ask oninput="send.disabled = !ask.value"></textarea><button id=send disabled onclick="result = ask.value">发送</button>`,
    visit: async ({ type, click }) => [await type('ask', 'now'), await click('send')],
    result: 'now',
  },
  'an editor that tidies its paragraphs after each change': {
    page: `<div id=ask contenteditable=true><p><br></p></div><script>
      new MutationObserver(() => {
        result = ask.innerText.trim()
        if (ask.children.length === 1 && ask.firstChild.localName === 'p') return
        ask.innerHTML = '<p>' + result + '</p>'
        getSelection().selectAllChildren(ask.firstChild)
        getSelection().collapseToEnd()
      }).observe(ask, { childList: true, characterData: true, subtree: true })
    </script>`,
    visit: ({ type }) => type('ask', 'two words'),
    result: 'two words',
  },
  'a menu that opens under the pointer': {
    page: `<style>nav:not(:hover) a { display: none }</style>
      <nav><b id=more style="cursor: pointer; display: inline-block; width: 60px; height: 30px">更多</b><a id=history onclick="result = 'history'">历史</a></nav>`,
    visit: async ({ click }) => [await click('more'), await click('history')],
    result: 'history',
  },
  'a notice that covers the page': {
    page: `<button id=ask onclick="result = 'asked'">提问</button>
      <div id=notice style="position: fixed; inset: 0; background: #0008"><button id=accept onclick="notice.remove()">同意</button></div>`,
    visit: async ({ click }) => [await click('accept'), await click('ask')],
    result: 'asked',
  },
  'a header that stays above the content': {
    page: `<header style="position: sticky; top: 0; height: 80px; background: white">导航</header>
      <div style="height: 3000px"></div><button id=last onclick="result = 'last'">末尾</button><div style="height: 300px"></div>`,
    visit: async ({ scroll, click }) => [await scroll(2600), await click('last')],
    result: 'last',
  },
  'a list of 20,000 that draws only what is in view': {
    page: `<div id=list style="height: 300px; overflow: auto" onscroll="draw()"><div id=all style="position: relative; height: 600000px"></div></div>
      <script>
        function draw() {
          const first = Math.floor(list.scrollTop / 30)
          const wanted = Array.from({ length: 12 }, (_, i) => 'row' + (first + i))
          for (const row of [...all.children]) if (!wanted.includes(row.id)) row.remove()
          for (const id of wanted) if (!document.getElementById(id))
            all.insertAdjacentHTML('beforeend', \`<a id=\${id} onclick="result = id"
              style="position: absolute; top: \${id.slice(3) * 30}px">\${id}</a>\`)
        }
        draw()
      </script>`,
    visit: async ({ scroll, click }) => [await scroll(900), await click('row33')],
    result: 'row33',
  },
  'a page that loads more at its end': {
    page: `<main></main><p id=end>加载中</p><script>
      let count = 0
      const observer = new IntersectionObserver(([{ isIntersecting }]) => isIntersecting && setTimeout(() => {
        document.querySelector('main').insertAdjacentHTML('beforeend', '<div style="height: 900px">' + ++count + '</div>')
        result = Math.min(count, 3)
        // A scroll within the same frame would otherwise go unnoticed.
        observer.unobserve(end)
        observer.observe(end)
      }))
      observer.observe(end)
    </script>`,
    // A scroll may come before the page has loaded more.
    visit: ({ scroll }) => expect.poll(() => scroll(900).then(() => look('globalThis.result'))).toBe(3),
    result: 3,
  },
  'a shortcut that leads to the search': {
    page: `<input id=search oninput="result = value"><script>
      onkeydown = event => {
        if (event.key !== '/' || event.target === search) return
        event.preventDefault()
        search.focus()
      }
    </script>`,
    visit: async ({ press, type }) => [await press('/'), await type('search', '/a')],
    result: '/a',
  },
  'a page that loads itself again after a sign-in': {
    page: `<button id=scan onclick="sessionStorage.user = 'wang'; setTimeout(() => location.reload(), 100)">扫码</button><script>
      if (sessionStorage.user) result = sessionStorage.user
      delete sessionStorage.user
    </script>`,
    visit: ({ click }) => click('scan'),
    result: 'wang',
  },
  'a form with a list and a date': {
    page: `<form oninput="result = [area.value, day.value].join()"><select id=area><option>北京<option>上海</select><input id=day type=date></form>`,
    visit: async ({ click, press }) => [await click('area'), await press('ArrowDown')],
    result: '上海,',
  },
}

/** What only a person does. `file` is a text file that contains "报告". */
const gestures: Record<string, { page: string; use(file: string): Promise<unknown>; result: string }> = {
  'a double click': {
    page: `<p id=name ondblclick="result = 'rename'">对话</p>`,
    use: async () => application.page.mouse.click(...(await centreOf('name')), { count: 2 }),
    result: 'rename',
  },
  "the page's own context menu": {
    page: `<p id=name oncontextmenu="event.preventDefault(); result = 'menu'">对话</p>`,
    use: async () => application.page.mouse.click(...(await centreOf('name')), { button: 'right' }),
    result: 'menu',
  },
  'loading the page again with F5': {
    page: `<p id=text>文字</p><script>result = performance.getEntriesByType('navigation')[0].type</script>`,
    use: async () => [await person.click('text'), await person.press('F5')],
    result: 'reload',
  },
  'choosing a file': {
    page: `<input id=file type=file onchange="file.files[0].text().then(text => { result = text })">`,
    use: () => person.click('file'),
    result: '报告',
  },
  'choosing several files': {
    page: `<input id=file type=file multiple onchange="result = [...file.files].map(file => file.name).join()">`,
    use: () => person.click('file'),
    result: '报告.txt,报告.txt',
  },
  'dropping a file from another program': {
    page: `<p id=place>上传</p><script>
      place.ondragover = event => event.preventDefault()
      place.ondrop = ({ dataTransfer }) => dataTransfer.files[0].text().then(text => { result = text })
    </script>`,
    async use(file) {
      const [x, y] = await centreOf('place')
      const session = await application.page.createCDPSession()
      const data = { items: [], files: [file], dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
        await session.send('Input.dispatchDragEvent', { type, x, y, data })
    },
    result: '报告',
  },
  'pasting a picture': {
    page: `<textarea id=ask onpaste="result = event.clipboardData.files[0]?.type"></textarea>`,
    async use() {
      await application.page.evaluate(async () => {
        const canvas = new OffscreenCanvas(9, 9)
        canvas.getContext('2d')
        const picture = await canvas.convertToBlob()
        await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })])
      })
      await person.click('ask')
      await desktop.press('ctrl+v')
    },
    result: 'image/png',
  },
}

const style = `<!doctype html><style>
  body { margin: 0 }
  body *:not(script, style, [hidden], dialog) { box-sizing: border-box; min-width: 60px; min-height: 30px }
</style><body>`
const pages: Record<string, string> = {
  '/results': `<a id=link target=_blank href=/tab>结果一</a> <button id=script onclick="window.open('/script')">结果二</button>
    <a id=plain href=/plain>结果三</a> <button id=login onclick="window.open('/login', 'login', 'width=400,height=300')">登录</button>
    <a id=report href=/report download>报告</a> <button id=remove onclick="confirm('删除吗？')">删除</button>
    <button id=publish onclick="confirm('发布吗？') || alert('已取消')">发布</button>
    <button id=pay onclick="document.title = '付款'; Promise.resolve().then(() => confirm('付款吗？')).then(() => alert('已取消'))">付款</button>
    <a id=enter href=/refused>进入</a> <a id=renew href=/expired target=hidden>续期</a><iframe name=hidden hidden></iframe>`,
  '/refused': `<script>alert('密码错误'); history.back()</script>`,
  '/expired': `<script>alert('登录已过期'); parent.location.reload()</script>`,
  '/draft': `<input id=draft oninput="onbeforeunload = event => event.preventDefault()"> <a id=away href=/away>离开</a>`,
  '/film': `<div id=film onclick="film.requestFullscreen()">全屏</div>
    <script>onkeydown = () => { result = 'key' }</script>`,
  '/slider': `<div id=slider>拖动</div><script>
    result = []
    slider.onpointerdown = slider.onpointermove = slider.onpointerup = e => { result.push([e.type, e.pressure, e.button, e.buttons].join(' ')) }
  </script>`,
  '/framed':
    '<iframe src="http://login.localhost:PORT/form?state=1" width=300 height=200></iframe><iframe hidden></iframe>',
  '/form': '<input type=password>',
  '/composer': '<textarea id=ask></textarea>',
}
const site = createServer(({ url = '' }, response) => {
  if (url === '/answer') {
    response.setHeader('content-type', 'text/event-stream')
    response.write('data: 滤芯\n\n')
    return setTimeout(() => response.write('data: 寿命\n\n'), 100)
  }
  response.setHeader('content-type', 'text/html; charset=utf-8')
  const page =
    pages[url.split('?')[0]] ?? { ...habits, ...gestures }[decodeURIComponent(url.slice(1))]?.page ?? ''
  const text = style + page.replace('PORT', String((site.address() as AddressInfo).port))
  // The click counts as recent for 3 seconds.
  setTimeout(() => response.end(text), url === '/refused' ? 3200 : 0)
})
const origin = () => `http://localhost:${(site.address() as AddressInfo).port}`

const program = await buildProgram('embedded-page')
const desktop = useDesktop(program)
const file = join(desktop.folder, '报告.txt')
let application: Awaited<ReturnType<typeof desktop.open>>
let pinyin: Awaited<ReturnType<typeof startPinyin>> | undefined

beforeAll(async () => {
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  if (hasPinyin) pinyin = await startPinyin(desktop)
  writeFileSync(file, '报告')
  const tools = desktop.pathWithout('zenity')
  writeFileSync(
    join(tools, 'zenity'),
    `#!/bin/sh\necho '${file}'\ncase "$*" in *--multiple*) echo '${file}';; esac`,
    { mode: 0o755 },
  )
  application = await desktop.open({
    PATH: tools,
    BUILT_PROGRAM: join(import.meta.dirname, '../out/main'),
    ...pinyin?.env,
  })
})
afterAll(() => {
  pinyin?.stop()
  site.closeAllConnections()
  site.close()
  rmSync(dirname(program), { recursive: true })
})

const ask = (channel: string, value?: unknown) =>
  application.page.evaluate((channel, value) => host.invoke(channel, value), channel, value) as Promise<any>
const browser = remoteBrowserHost(ask)
/** Evaluates an expression in the page, whoever controls it. */
const look = async (expression: string) =>
  ask('look', [await application.page.$eval('web-view', view => (view as WebViewElement).viewId), expression])
const seen = (expression: string) => expect.poll(() => look(`globalThis.${expression}`))

const refOf = async (id: string) => {
  const { interactiveElements } = await browser.agentSnapshot()
  return interactiveElements.find(element => element.id === id)?.ref ?? `no ${id}`
}
const automation: Visitor = {
  click: async id => browser.agentClick(await refOf(id)),
  type: async (id, text) => browser.agentType(await refOf(id), text),
  press: key => browser.agentPressKey(key),
  scroll: pixels => browser.agentScroll('down', pixels),
}

const centreOf = (id: string) =>
  look(`(async () => {
    const roots = [document, ...[...document.querySelectorAll('*')].flatMap(e => e.shadowRoot ?? [])]
    const { x, y, width, height } = roots.map(root => root.getElementById('${id}')).find(Boolean).getBoundingClientRect()
    return [x + width / 2, y + height / 2]
  })()`) as Promise<[number, number]>
const person: Visitor = {
  click: async id => application.page.mouse.click(...(await centreOf(id))),
  async type(id, text) {
    await person.click(id)
    await application.page.keyboard.type(text)
  },
  press: key => application.page.keyboard.press(key as 'Enter'),
  async scroll(pixels) {
    await application.page.mouse.move(100, 200)
    await application.page.mouse.wheel({ deltaY: pixels })
    // The wheel scrolls smoothly.
    const position = () =>
      look('[scrollY, ...[...document.querySelectorAll("*")].map(e => e.scrollTop)].join()')
    let before: string
    do {
      before = await position()
      await delay(300)
    } while (before !== (await position()))
  },
}
async function openForPerson(path: string) {
  await browser.ensureOpen(origin() + path)
  if ((await browser.getState()) === 'agent_control') await browser.takeover()
}

test.each(Object.entries(habits))('%s works for automation and by hand', async (name, { visit, result }) => {
  const path = `/${encodeURIComponent(name)}`
  if ((await browser.getState()) === 'user_control') await browser.release()
  await browser.ensureOpen(origin() + path)
  await visit(automation)
  await seen('result').toBe(result)
  await openForPerson(path)
  await visit(person)
  await seen('result').toBe(result)
})

test.each(Object.entries(gestures))('%s works by hand', async (name, { use, result }) => {
  await openForPerson(`/${encodeURIComponent(name)}`)
  await use(file)
  await seen('result').toBe(result)
})

test.each([
  ['link', '/tab'],
  ['script', '/script'],
])('a %s to a new tab opens in the same view', async (id, path) => {
  await openForPerson('/results')
  await person.click(id)
  await expect.poll(() => look('location.pathname')).toBe(path)
  expect(await browser.getState()).toBe('user_control')
})

test('the window learns of refused downloads and dialogs, and of refused pop-ups that work with their page', async () => {
  await openForPerson('/results')
  const refusals = {
    report: ['download-refused', { url: `${origin()}/report` }],
    login: ['new-window', { kind: 'pop-up', url: `${origin()}/login` }],
    remove: ['dialog-refused', { kind: 'confirm', text: '删除吗？' }],
    publish: ['dialog-refused', { kind: 'confirm', text: '发布吗？' }],
    // The page asks while the report of its new title is under way.
    pay: ['dialog-refused', { kind: 'confirm', text: '付款吗？' }],
    enter: ['dialog-refused', { kind: 'alert', text: '密码错误' }],
    renew: ['dialog-refused', { kind: 'alert', text: '登录已过期' }],
  } as const
  for (const [id, [event, detail]] of Object.entries(refusals)) {
    await expect.poll(() => look('document.readyState + location.pathname')).toBe('complete/results')
    const refused = application.page.$eval(
      'web-view',
      (view, event) =>
        new Promise(done =>
          view.addEventListener(event, e => done((e as CustomEvent).detail), { once: true }),
        ),
      event,
    )
    await person.click(id)
    expect(await refused).toEqual(detail)
  }
  await expect
    .poll(() => look("document.readyState + performance.getEntriesByType('navigation')[0].type"))
    .toBe('completereload')
  await person.click('plain')
  await expect.poll(() => look('location.pathname')).toBe('/plain')
})

test('a person is asked before a draft is lost, but automation is not', async () => {
  await openForPerson('/draft')
  await person.type('draft', 'abc')
  await seen('draft.value').toBe('abc')
  await ask('told')
  await person.click('away')
  await expect.poll(() => ask('told')).toContainEqual(['leave?'])
  await seen('draft.value').toBe('abc')
  await browser.release()
  await browser.ensureOpen(`${origin()}/plain`)
  expect(await look('location.pathname')).toBe('/plain')
  expect(await ask('told')).not.toContainEqual(['leave?'])
})

test('Escape leaves the full screen', async () => {
  await openForPerson('/film')
  await person.click('film')
  await seen('document.fullscreenElement?.id').toBe('film')
  await person.press('Escape')
  await seen('document.fullscreenElement').toBe(null)
  expect(await look('globalThis.result')).toBeUndefined()
})

test('a slider feels the pressure and the buttons of a mouse', async () => {
  await openForPerson('/slider')
  const [x, y] = await centreOf('slider')
  const { mouse } = application.page
  await mouse.move(x, y)
  await mouse.down()
  await mouse.move(x + 5, y)
  await mouse.up()
  for (const button of ['middle', 'right'] as const) {
    await mouse.down({ button })
    await mouse.up({ button })
  }
  await seen('result').toEqual([
    'pointermove 0 -1 0',
    'pointerdown 0.5 0 1',
    'pointermove 0.5 -1 1',
    'pointerup 0 0 0',
    'pointerdown 0.5 1 4',
    'pointerup 0 1 0',
    'pointerdown 0.5 2 2',
    'pointerup 0 2 0',
  ])
})

test('a snapshot names the frames that can be seen, and whether they ask for a password', async () => {
  if ((await browser.getState()) === 'user_control') await browser.release()
  await browser.ensureOpen(`${origin()}/framed`)
  const frames = async () => ((await browser.agentSnapshot()) as any).frames
  await expect
    .poll(frames)
    .toEqual([
      { url: expect.stringMatching(/^http:\/\/login\.localhost:\d+\/form$/), hasPasswordField: true },
    ])
})

test.runIf(hasPinyin)('a question is typed with a real input method', async () => {
  await openForPerson('/composer')
  await person.click('ask')
  // The space takes the first suggestion.
  desktop.xdotool('type', '--delay', '50', 'nihao ,shijie !(ceshi )')
  await seen('ask.value').toBe('你好，世界！（测试）')
  // In quick typing the next key is pressed before the last one is released.
  desktop.xdotool('key', 'ctrl+a')
  const marks = [',!?.', '(!,)'].join('')
  for (let i = 0; i < 3; i++) desktop.xdotool('type', '--delay', '15', marks)
  await seen('ask.value').toBe('，！？。（！，）'.repeat(3))
})

declare global {
  var host: import('../runtime/types').BridgeHost
}
