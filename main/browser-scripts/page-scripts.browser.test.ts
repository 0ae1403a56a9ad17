import { expect, test } from 'vitest'
import { openTestPage } from './_testing'
import clickGetCoords from './click-get-coords.ts?page-script'
import contentStable from './content-stable.ts?page-script'
import type { ExtractedHtml } from './extract'
import extract from './extract.ts?page-script'
import fieldSelection from './field-selection.ts?page-script'
import type { LoginState } from './login-state'
import loginState from './login-state.ts?page-script'
import overlayInject from './overlay-inject.ts?page-script'
import overlayRemove from './overlay-remove.ts?page-script'
import references from './references.ts?page-script'
import type { ScrollResult } from './scroll'
import scroll from './scroll.ts?page-script'
import type { PageSnapshot } from './snapshot'
import snapshot from './snapshot.ts?page-script'
import type { WaitResult } from './wait'
import wait from './wait.ts?page-script'

const { page, show, call, run } = await openTestPage()
const look = () => call<PageSnapshot>(snapshot)
const ids = ({ interactiveElements }: PageSnapshot) => interactiveElements.map(({ id, tag }) => id ?? tag)

test('a snapshot lists the usable elements at the current scroll position', async () => {
  await show(`
    <button id=button>确定</button> <span id=plain>文字</span>
    <a id=link href=/next style="cursor: pointer"><span id=inside>下一页</span></a>
    <input id=field placeholder=问题 data-empty=""> <b id=role role=checkbox>选</b> <i id=tab tabindex=-1>可聚焦</i>
    <button id=flat style="height: 0; padding: 0; border: 0">平</button>
    <button id=hidden style="visibility: hidden">藏</button> <button id=clear style="opacity: 0">透</button>
    <button id=half style="position: fixed; left: 700px; width: 180px">半</button>
    <div style="position: relative"><button id=covered>盖</button><div style="position: absolute; inset: 0">盖住</div></div>
    <button id=below style="position: absolute; top: 900px">下面</button>`)
  const shown = await look()
  expect(ids(shown)).toEqual(['button', 'link', 'inside', 'field', 'role', 'tab', 'half'])
  expect(shown.interactiveElements.map(({ ref }) => Number(ref))).toEqual([1, 2, 3, 4, 5, 6, 7])
  expect(shown.interactiveElements.find(({ id }) => id === 'field')).toMatchObject({
    placeholder: '问题',
    className: null,
    attributes: { 'data-empty': '', 'data-velmora-ref': '4' },
    inViewport: true,
  })
  expect(shown.interactiveElements[1]).toMatchObject({ tag: 'a', text: '下一页', href: '/next' })
  expect(shown.interactiveElements.at(-1)).toMatchObject({ ref: '7', inViewport: false })
  expect(shown).toMatchObject({ url: 'https://site.test/', viewportSize: { width: 800, height: 600 } })
  expect(await call(clickGetCoords, { ref: '7' })).toMatchObject({ found: true, x: 790 })
  expect(await call(clickGetCoords, { ref: '8' })).toEqual({ found: false })
})

test.each([
  ['an empty field', '<input autofocus>', false, false],
  ['a text', '<textarea autofocus>旧</textarea>', true, true],
  ['an empty editor', '<div contenteditable autofocus><p><br></p></div>', false, false],
  ['an editor with a text', '<div contenteditable autofocus><p>旧</p></div>', true, false],
])('tells what typing would replace in %s', async (_, body, hasContent, selectedAll) => {
  await show(body)
  await run('document.querySelector("[autofocus]").focus()')
  const selection = await call(fieldSelection, { select: true })
  expect(selection).toMatchObject({ editable: true, hasContent, selectedAll })
})

test('open components belong to the page, and their elements can be found again', async () => {
  await show(`<p>外面</p><x-card>发送</x-card><x-card hidden>藏</x-card><script>
    for (const card of document.querySelectorAll('x-card'))
      card.attachShadow({ mode: 'open' }).innerHTML =
        '<style>b { color: red }</style><b>卡片</b><button id=send><slot></slot></button><input id=secret type=password>'
  </script>`)
  const shown = await look()
  expect(ids(shown)).toEqual(['send', 'secret'])
  expect(shown.interactiveElements[0].text).toBe('发送')
  expect(shown.visibleText.match(/外面|卡片/g)).toEqual(['外面', '卡片'])
  expect(await call(clickGetCoords, { ref: '2' })).toMatchObject({ found: true })
  expect(await call<LoginState>(loginState)).toMatchObject({ indicators: { hasPasswordField: true } })
})

test('an answer inside an open component is awaited, extracted and searched for its sources', async () => {
  await show(`<x-chat><p>滤芯寿命</p></x-chat><script>
    document.querySelector('x-chat').attachShadow({ mode: 'open' }).innerHTML =
      '<style>p { color: red }</style><div class=answer><slot></slot><a href="https://a.cn/"><b class=title>来源</b></a></div>'
  </script>`)
  const selector = '.answer'
  for (const [condition, value] of Object.entries({ selector, text: '来源' }))
    expect(await call<WaitResult>(wait, { condition, value, timeout: 150 })).toEqual({ success: true })
  expect(await call(contentStable, { selector, stableMs: 50, maxWaitMs: 500 })).toBe(6)
  const content = '<p>滤芯寿命</p><a href="https://a.cn/"><b class="title">来源</b></a>'
  expect(await call<ExtractedHtml>(extract)).toMatchObject({
    html: `<x-chat><div class="answer">${content}</div></x-chat>`,
  })
  expect(await call<ExtractedHtml>(extract, { selector })).toMatchObject({
    html: `<div class="answer">${content}</div>`,
  })
  expect(await call(references, { selector })).toMatchObject([{ link: 'https://a.cn/', title: '来源' }])
})

test('of a long page, a snapshot holds 5000 characters and 100 of its 150 numbered buttons; the next one renumbers them', async () => {
  const face = '😀'
  await show(
    `<p style="height: 0; overflow: hidden">${'文'.repeat(6000)}</p><button>${'字'.repeat(99)}${face}</button>${'<button style="width: 40px">b</button>'.repeat(149)}`,
  )
  const { interactiveElements, visibleText } = await look()
  expect(visibleText).toBe('文'.repeat(5000))
  expect(interactiveElements).toHaveLength(100)
  expect(interactiveElements[0].text).toBe('字'.repeat(99))
  expect(await run('document.querySelector("body > :last-child").dataset.velmoraRef')).toBe('150')
  await run('document.querySelector("button").remove()')
  await look()
  expect(await run('document.querySelector("body > :last-child").dataset.velmoraRef')).toBe('149')
})

test('every scrollable element scrolls, but not past its end', async () => {
  const box = (id: string, height: number) =>
    `<div id=${id} class="list long" style="height: 100px; overflow: auto; scroll-behavior: smooth"><p style="height: ${height}px">`
  await show(`${box('short', 400)}</div>${box('long', 2000)}</div>${`${box('', 150)}</div>`.repeat(12)}`)
  const down = await call<ScrollResult>(scroll, { direction: 'down', amount: 500 })
  expect(down.results).toHaveLength(10)
  const { target, details } = down.results[1]
  expect([target, details]).toEqual([
    'container',
    {
      beforeY: 0,
      afterY: details.maxY,
      beforeX: 0,
      afterX: 0,
      maxY: details.maxY,
      tag: 'DIV',
      id: 'short',
      className: 'list',
    },
  ])
  expect(await run('[scrollY > 0, long.scrollTop]')).toEqual([true, 500])
  const up = await call<ScrollResult>(scroll, { direction: 'left', amount: 5000 })
  expect([up.scrolled, await run('[scrollY, short.scrollTop, long.scrollTop]')]).toEqual([true, [0, 0, 0]])
  expect((await call<ScrollResult>(scroll, { direction: 'up', amount: 50 })).scrolled).toBe(false)
})

test.each([
  ['selector', 'p', undefined],
  ['text', ' 看得见 ', undefined],
  ['text', '已经填好', undefined],
  ['selector', '.none', 'DOM 树中未找到匹配选择器 ".none" 的元素'],
  [
    'selector',
    '#first',
    '元素 "#first" 在 DOM 树中存在，但处于不可见/隐藏状态（自身或祖先 display: none、visibility: hidden 或尺寸为 0）',
  ],
  ['selector', 'div[', expect.stringMatching(/^选择器语法异常: .*div\[/)],
  ['text', '藏起来', '页面已渲染文本中未找到目标文本 "藏起来"'],
])('waiting for the %s "%s"', async (condition, value, error) => {
  await show('<p id=first hidden>藏起来</p><p>看得见</p><textarea>已经填好</textarea>')
  const result = await call<WaitResult>(wait, { condition, value, timeout: 150 })
  expect(result).toEqual(error ? { success: false, error } : { success: true })
})

test('the overlay blocks user input but lets automation type into a field', async () => {
  await show(
    '<textarea id=field></textarea><button id=button style="position: fixed; left: 0; top: 300px">点</button>',
  )
  await run(`seen = []
    for (const type of ['click', 'keydown', 'wheel'])
      addEventListener(type, e => seen.push(type + ' ' + (e.target.id || e.target.localName) + (e.key ?? '')))`)
  const inject = (brand: string | null) =>
    run(`__velmora_brandName = ${JSON.stringify(brand)}; ${overlayInject}`)
  const banner = () => run('document.getElementById("__velmora_brand_banner")?.textContent ?? ""')
  await inject('栗野')
  await inject('栗野')
  expect(await run('document.querySelectorAll("#__velmora_overlay").length')).toBe(1)
  expect(await banner()).toBe('栗野 正在操作')

  await page.mouse.click(5, 310)
  await page.mouse.wheel({ deltaY: 10 })
  await page.keyboard.press('a')
  await run('field.focus()')
  await page.keyboard.press('b')
  expect(await run('seen')).toEqual(['keydown fieldb'])
  expect(ids(await look())).toEqual(['field', 'button'])
  expect((await call<ExtractedHtml>(extract)).html).not.toContain('velmora_')
  expect(await run('document.elementFromPoint(5, 310).id')).toBe('__velmora_overlay')

  await run(overlayRemove)
  expect(await banner()).toBe('栗野 正在操作')
  await page.mouse.click(5, 310)
  await page.keyboard.press('c')
  expect(await run('seen.slice(1)')).toEqual(['click button', 'keydown buttonc'])
  await inject(null)
  expect(await banner()).toBe('')
})

test('extraction returns only the main content and does not change the page', async () => {
  await show(`<main>主体</main><article><header>标题和作者的介绍</header><p class=answer>一<script>1</script></p><nav>导航</nav></article>
    <header class=answer>二<i class=ad>广告</i><img src="data:,"></header>`)
  expect((await call<ExtractedHtml>(extract)).html).toBe(
    '<header>标题和作者的介绍</header><p class="answer">一</p>',
  )
  expect((await call<ExtractedHtml>(extract, { selector: '.answer' })).html).toBe(
    '<p class="answer">一</p>\n<header class="answer">二</header>',
  )
  await expect(call(extract, { selector: '.none' })).rejects.toThrow(
    'extract: 未找到选择器 ".none" 匹配的元素',
  )
  expect(await run('document.querySelectorAll("nav").length')).toBe(1)
})

const post = (text: string, length = 1) => `<article><p>${text.repeat(length)}</p></article>`
const product = `<main><h1>净水器</h1><p>${'产品介绍'.repeat(50)}</p>${post('快讯')}${post('活动')}</main>`
test.each([
  ['a long article among teasers', post('正文', 50) + post('推荐').repeat(3), '正文'.repeat(50)],
  ['all posts of a list', post('甲') + post('乙') + post('丙'), '甲乙丙'],
  ['the whole page around teasers', product, `净水器${'产品介绍'.repeat(50)}快讯活动`],
  [
    'the text and the prices around cards',
    `<main><p>${'价格2899元'.repeat(5)}</p>${post('口碑', 10).repeat(3)}</main>`,
    '价格2899元'.repeat(5) + '口碑'.repeat(30),
  ],
  [
    'an article without the longer comments and the list below it',
    `<article><h1>标题</h1><p>${'正文'.repeat(30)}</p></article><div id=comments>${post('评论', 15).repeat(3)}</div>
      <div class=recommend-list>${'推荐'.repeat(20)}<a href=/>下一篇</a></div>`,
    `标题${'正文'.repeat(30)}`,
  ],
  [
    'the recommended products of an article',
    `<article><h1>标题</h1><p>${'正文'.repeat(30)}</p></article><div class=recommend-list>${'产品'.repeat(40)}</div>`,
    `标题${'正文'.repeat(30)}${'产品'.repeat(40)}`,
  ],
  [
    'the prices below an opening',
    `<article><h1>净水器</h1><p>${'介绍'.repeat(30)}</p></article><div>${'价格2899元'.repeat(15)}</div>`,
    `净水器${'介绍'.repeat(30)}${'价格2899元'.repeat(15)}`,
  ],
  [
    'the price and the data above a long description with reviews',
    `<h1>台灯</h1><p>¥599</p><p>${'功率24瓦'.repeat(5)}</p>${post('介绍', 99)}<div id=comments>${'评价'.repeat(150)}</div>`,
    `台灯¥599${'功率24瓦'.repeat(5)}${'介绍'.repeat(99)}${'评价'.repeat(150)}`,
  ],
  ['an article beside a long menu', `<a href=/>${'栏目'.repeat(99)}</a>${post('正文')}`, '正文'],
  [
    'a title above the article',
    `<header><h1><a href=/>本站</a></h1><h1>标题</h1></header>${post('正文')}`,
    '标题正文',
  ],
  [
    'what is visible',
    '<main>看见<b hidden>隐藏</b><noscript>脚本</noscript><details>折叠</details></main>',
    '看见折叠',
  ],
])('extraction returns %s', async (_, body, text) => {
  await show(body)
  const { html } = await call<ExtractedHtml>(extract)
  expect(html.replace(/<[^>]*>|\s/g, '')).toBe(text)
})

const dialog = '<div class="my-modal" style="width: 200px; height: 200px">扫码登录</div>'
test.each([
  ['nothing at all', '', 'https://site.test/', false, 0.3, {}],
  [
    'a sign-in frame',
    '<iframe src="https://passport.site.test/"></iframe>',
    undefined,
    false,
    0.95,
    { hasLoginIframe: true },
  ],
  ['a sign-in dialog', dialog, undefined, false, 0.95, { hasLoginOverlay: true }],
  ['a password on a sign-in page', '<input type=password>', 'https://site.test/login', false, 0.9, {}],
  ['a sign-in button', '<button> 登录 </button>', undefined, false, 0.85, { hasLoginButton: true }],
  ['a notice that speaks of signing in', '<button>登录即表示同意</button>', undefined, false, 0.3, {}],
  [
    'a session cookie',
    '<script>document.cookie = "app_sid=1"</script>',
    'https://cookie.test/',
    true,
    0.7,
    { hasSessionCookie: true },
  ],
  [
    'a password field outside a sign-in page',
    '<script>document.cookie = "app_sid=1"</script><input type=password>',
    'https://settings.test/profile',
    true,
    0.7,
    { hasPasswordField: true },
  ],
  [
    'only a cookie against forged requests',
    '<script>document.cookie = "csrf_token=1"</script>',
    'https://csrf.test/',
    false,
    0.3,
    {},
  ],
  [
    'a visitor of Doubao',
    '<script>document.cookie = "sid=1"</script>',
    'https://www.doubao.com/',
    false,
    0.9,
    { platformSpecificUnlogged: true },
  ],
  [
    'a user of Yuanbao who sees a sign-in button',
    '<script>document.cookie = "hy_user=1"</script><a>登录</a>',
    'https://yuanbao.tencent.com/',
    false,
    0.85,
    { yuanbaoHasLoggedInEvidence: true },
  ],
  [
    'a user of Qwen',
    '<script>document.cookie = "tongyi_sso_ticket_hash=a"</script><a>退出登录</a>',
    'https://www.tongyi.com/',
    false,
    0.3,
    { qwenHasLoggedInEvidence: true },
  ],
  [
    'a user of Qwen who is known by a picture only',
    '<img class=rounded-full>',
    'https://www.qianwen.com/',
    false,
    0.3,
    { qwenHasLoggedInEvidence: true },
  ],
])('detects the login state: %s', async (_, body, url, isLoggedIn, confidence, indicators) => {
  await show(body, url)
  expect(await call<LoginState>(loginState)).toMatchObject({ isLoggedIn, confidence, indicators })
})
