import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { AnomalyConfig } from '../../common/schemas/workflows'
import type { SearchBrowser } from '../search/search-browser'
import { extractReferences } from '../search/steps/references'
import { TestBrowser, workflowOf } from '../search/testing'
import { WorkflowExecutor } from '../search/workflows/workflow-executor'
import { openTestPage } from './_testing'
import clickReadiness from './click-readiness.ts?page-script'
import contentStable from './content-stable.ts?page-script'
import continueAnswer from './continue-answer.ts?page-script'
import domProbe from './dom-probe.ts?page-script'
import draft from './draft.ts?page-script'
import expandBySelector from './expand-by-selector.ts?page-script'
import expandByText from './expand-by-text.ts?page-script'
import extract from './extract.ts?page-script'
import openLogin from './open-login.ts?page-script'
import pageAnomaly from './page-anomaly.ts?page-script'
import pageOutline from './page-outline.ts?page-script'
import type { PageReference, ReferenceFields } from './references'
import references from './references.ts?page-script'
import snapshot from './snapshot.ts?page-script'
import wait from './wait.ts?page-script'

const { page, show, call, run } = await openTestPage()

const password = '<input type=password>'
const box = (name: string, text: string, style = '') =>
  `<div class="${name}" style="width: 200px; height: 150px; ${style}">${text}</div>`
const frame = (source: string, height = 50) =>
  `<iframe src="/${source}" height=${height} style="border: 0"></iframe>`
const limited: AnomalyConfig = { rate_limit: { keywords: ['次数超限'] } }

test.each<[string | null, string, AnomalyConfig?, string?]>([
  [null, '<p>登录后才能提问，验证码已发送'],
  ['login_page', password, undefined, 'https://site.test/Login'],
  [null, password, { login: { titleKeywords: [] } }, 'https://site.test/login'],
  [null, 'login', undefined, 'https://site.test/login'],
  ['captcha', `${password}请完成人机验证`],
  [null, `${password}${'字'.repeat(3000)}人机验证`],
  ['captcha', '<i hidden class="pre-verify-x"></i>'],
  ['login_iframe', frame('captcha') + frame('passport')],
  ['captcha', frame('captcha') + frame('passport', 0)],
  ['login_overlay', box('my-modal', '<b>微信</b>扫码登录')],
  [null, box('my-modal', '扫码登录', 'width: 99px')],
  [null, box('my-modal', '扫码登录', 'position: absolute; top: -200px')],
  ['login_overlay', box('my-modal', '扫码登录', 'position: absolute; top: -100px')],
  [null, box('my-modal', `${'字'.repeat(1000)}扫码登录`)],
  ['login_overlay', 'Sign In<div id=ice-container style="filter: blur(4px)">内容</div>'],
  [null, box('dialog', '提问次数超限')],
  ['rate_limit', box('dialog', '提问次数超限'), limited],
  ['rate_limit', box('wait-popup', '提问次数超限'), limited],
  ['rate_limit', `<section role=dialog>${box('', '提问次数超限')}</section>`, limited],
  ['rate_limit', box('dialog', '提问次数超限'), { anomaly_config: { rateLimit: limited.rate_limit } }],
  ['account_banned', '<p role=alert>您已被禁言</p>'],
  ['account_banned', '<p role=alert>您已被禁言</p>', { accountBanned: { keywords: [] } }],
  [null, '<p role=alert>您已被禁言</p>', { account_banned: { enabled: false } }],
  [null, '<p role=alert>您已被禁言</p>', { account_banned: { keywords: ['封号'] } }],
])('detects what blocks the page: %s (case %#)', async (anomaly, body, anomalyConfig, url) => {
  await show(body, url)
  expect(await call(pageAnomaly, { anomalyConfig })).toBe(anomaly)
})

const question = '扫码登录 login 时提示账号异常，验证码也收不到？'
const asked = `<p class="login-text modal">扫码登录 login <b>时提示账号异常</b>，验证码也收不到？</p>`
const answered = `<div class="answer notice">账号异常 login${frame('passport')}<h2 id=captcha>验证</h2></div>`

test.each<[string | null, string]>([
  [null, box('dialogue', '上一次的问题：login')],
  [null, box('chat-dialog overlay', asked + answered) + password],
  [null, `<title>${question}</title>${password}${asked}`],
  ['login_overlay', box('chat-dialog', `${asked}${answered}<b>扫码登录</b>`)],
  ['account_banned', asked + box('notice', '账号异常')],
  ['captcha', `${asked}<div class=answer><i class=captcha></i><input></div>`],
])('the words of the conversation block nothing: %s (case %#)', async (anomaly, body) => {
  await show(body)
  expect(await call(pageAnomaly, { question, answerSelectors: ['..invalid', '.answer'] })).toBe(anomaly)
})

const card = (link: string, inside: string) => `<a href="${link}">${inside}</a>`
const titled = (title: string) => `<b class="card-title">${title}</b>`
const read = (selector: string, extractFields?: ReferenceFields) =>
  call<PageReference[]>(references, { selector, extractFields })

test('sources are read from links in order, without duplicate URLs', async () => {
  await show(`<div class=list>${card('https://a.cn/1', `${titled('一')}<i class=desc> 摘要 </i><time>2024/05/06</time>`)}
    ${card('/own', titled('本站'))}${card('https://a.cn/1', titled('又一'))}</div>
    <div class=list>${card('https://b.cn/', '<b>03/02/2024</b><em>【二】发布</em><span>05/06/2024</span>')}</div>`)
  expect(await read('.list')).toEqual([
    { link: 'https://a.cn/1', title: '一', snippet: '摘要', published_at: '2024-05-06' },
    { link: 'https://site.test/own', title: '本站', snippet: '', published_at: '' },
    { link: 'https://b.cn/', title: '', snippet: '', published_at: '' },
  ])
  const fields = {
    title: { selector: ['.none', 'em'], regex: '【(.+)】' },
    date: { datePattern: String.raw`(\d{2})/(\d{2})/(\d{4})`, dateFormat: '$3-$1-$2' },
  }
  expect((await read('a', fields)).at(-1)).toMatchObject({ title: '二', published_at: '2024-05-06' })
})

test('cards without links supply their URL in data attributes', async () => {
  const extra =
    '{&amp;quot;url&amp;quot;:&amp;quot;https://a.cn/&amp;quot;,&amp;quot;title&amp;quot;:&amp;quot;一&amp;quot;}'
  await show(`<div class=list><p data-click-extra="${extra}"></p>
    <p data-click-extra="?" data-url="https://b.cn/">二\n第二行</p>
    <p data-click-extra='{"ref_url":"https://c.cn/"}'>三</p><p data-ref-url="/d">四</p>
    <a href="javascript:;" data-url="https://e.cn/">五</a><a href="#" data-url="https://f.cn/">六</a></div>`)
  expect((await read('.list')).map(({ link, title }) => `${link} ${title}`)).toEqual([
    'https://a.cn/ 一',
    'https://b.cn/ 二',
    'https://c.cn/ 三',
    'https://e.cn/ 五',
    'https://f.cn/ 六',
    '/d 四',
  ])
})

test.each([
  ['._27c9245', '', /选择器 "._27c9245" 是 CSS module 哈希值/],
  ['._27c9', '', /未找到匹配元素 "._27c9"/],
  ['p', '<p>', /选择器 "p" 未找到任何链接/],
  ['p', `<p>${card('https://a.cn', 'x')}`, /提取到 1 条链接但全部没有标题和摘要/],
  ['p', `<p>${card('/a', titled('一'))}`, /全部来自当前页面域名\("site.test"\)/],
])('"%s" is rejected as a selector for sources in "%s"', async (selector, body, message) => {
  await show(body)
  await expect(read(selector)).rejects.toThrow(message)
})

test('collapsed sources are expanded by clicking their clickable part', async () => {
  await show(`<div class=more onclick="seen.push('outer')"><i style="cursor: pointer" onclick="seen.push('inner')">3 篇来源</i></div>
    <p style="cursor: pointer" onclick="seen.push('text')"><b><i> 更多 </i></b></p><p>更多内容</p><script>seen = []</script>`)
  await call(expandBySelector, { selectors: ['.none', '.more'] })
  expect(await call(expandByText, { texts: ['更多', '没有'] })).toBe(1)
  expect(await run('seen')).toEqual(['inner', 'outer', 'text'])
})

test('sources that appear page by page are all opened and read with the first selector that finds any', async () => {
  await show(`<button onclick="showMore()">3 篇来源</button><div class=list></div><script>
    let count = 0
    function showMore() {
      document.querySelector('.more')?.remove()
      const link = '<a href="https://a.cn/' + ++count + '"><b class="card-title">' + count + '</b></a>'
      const more = count < 4 ? '<button class=more onclick="setTimeout(showMore)">更多</button>' : ''
      document.querySelector('.list').insertAdjacentHTML('beforeend', link + more)
    }</script>`)
  const scripts: Record<string, string> = {
    references,
    'expand-by-selector': expandBySelector,
    'expand-by-text': expandByText,
  }
  const browser = {
    runScript: (name: string, args?: object) => call(scripts[name], args),
    delay: () => delay(20),
  } as unknown as SearchBrowser
  const options = { expandSelectors: ['button'], expandTexts: ['更多'] }
  const found = await extractReferences(browser, { ...options, selector: ['.none', '.list'] })
  expect(found.map(({ title }) => title)).toEqual(['1', '2', '3', '4'])
  await expect(extractReferences(browser, { selector: ['.none', 'p'] })).rejects.toThrow('.none')
})

test('an answer is stable when its text no longer changes', async () => {
  const options = { selector: '.answer', stableMs: 80, maxWaitMs: 2000 }
  await show('<main></main>')
  await run(`setTimeout(() => {
    document.querySelector('main').innerHTML = '<p class=answer></p>'
    let count = 0
    const writing = setInterval(() => {
      document.querySelector('.answer').append('字')
      if (++count === 10) clearInterval(writing)
    }, 30)
  }, 30)`)
  expect(await call(contentStable, options)).toBe(10)
  expect(await run('document.querySelector(".answer").textContent.length')).toBe(10)

  await run('setInterval(() => document.querySelector(".answer").append("又"), 20)')
  expect(await call(contentStable, { ...options, maxWaitMs: 200 })).toBe(false)
  await expect(call(contentStable, { ...options, selector: '.none', maxWaitMs: 50 })).rejects.toThrow(
    'Element not found: .none',
  )
  await expect(call(contentStable, { ...options, selector: '' })).rejects.toThrow(/selector is empty/)
})

test('an answer that is still empty is not taken for complete', async () => {
  const options = { selector: '.answer', stableMs: 200, maxWaitMs: 5000 }
  await show('<div class=answer> <i>●</i></div>')
  await run('setTimeout(() => document.querySelector(".answer").append("终于"), 1000)')
  expect(await call(contentStable, options)).toBe(4)
  expect(await run('document.querySelector(".answer").textContent')).toBe(' ●终于')
})

test('an answer in several parts is complete once all of them are', async () => {
  await show('<p class=answer>思考完毕</p>')
  await run(`setTimeout(() => {
    document.body.insertAdjacentHTML('beforeend', '<p class=answer></p>')
    let count = 0
    const writing = setInterval(() => {
      document.body.lastChild.append('字')
      if (++count === 20) clearInterval(writing)
    }, 50)
  }, 100)`)
  expect(await call(contentStable, { selector: '.answer', stableMs: 500, maxWaitMs: 10_000 })).toBe(25)
  expect(await run('document.body.lastChild.textContent.length')).toBe(20)
})

test('an answer that has not grown while the computer slept is not taken for complete', async () => {
  await show('<p class=answer>一</p>')
  await run(`let sleptMs = 0
    const now = Date.now
    Date.now = () => now() + sleptMs
    setTimeout(() => (sleptMs = 3_600_000), 150)
    setTimeout(() => document.querySelector('.answer').append('二'), 400)`)
  expect(await call(contentStable, { selector: '.answer', stableMs: 1000, maxWaitMs: 10_000 })).toBe(2)
  expect(await run('document.querySelector(".answer").textContent')).toBe('一二')
})

/** Drives the page through the page scripts, as the embedded page does. */
class PageBrowser extends TestBrowser {
  override runScript = (name: string, args?: unknown) =>
    call(
      {
        'click-readiness': clickReadiness,
        'continue-answer': continueAnswer,
        draft,
        'page-anomaly': pageAnomaly,
        'page-outline': pageOutline,
      }[name]!,
      args as object,
    )
  override agentSnapshot = () => call<any>(snapshot)
  override agentClick = (ref: string) => page.click(`[data-velmora-ref="${ref}"]`)
  override agentType = async (ref: string, text: string) => {
    await page.type(`[data-velmora-ref="${ref}"]`, text)
    return { replaceDegraded: false }
  }
  override agentWait = (condition: string, value?: string, timeout?: number) =>
    call<any>(wait, { condition, value, timeout })
  override waitForAnswer = (options: object) => call(contentStable, options)
  override agentExtract = async (selector?: string, _?: object, earlier?: readonly string[]) => {
    const { html } = await call<{ html: string }>(extract, { selector, earlier })
    return { html, markdown: html }
  }
}

test('a slow answer is read to its end, without older texts', async () => {
  await show(`<p class=answer>您好，有什么可以帮您？</p><p class=answer>旧的回答</p><textarea></textarea>
    <button>发送</button><a href="about:blank" style="position: fixed; right: -4em">继续生成</a><script>
    const [box, button] = document.querySelectorAll('textarea, button')
    let writing
    button.onclick = () => {
      if (writing) return clearInterval(writing)
      box.value = ''
      let count = -20
      writing = setInterval(() => {
        if (++count === 0) button.insertAdjacentHTML('beforebegin', '<p class="answer new"></p>')
        if (count > 0) document.querySelector('.new').append('字')
        if (count < 30) return
        clearInterval(writing)
        button.insertAdjacentHTML('afterend', '<button id=more><b>继续生成</b></button>')
        more.onclick = () => document.querySelector('.new').append('完') || more.remove()
      }, 50)
    }</script>`)
  const sending = { tag: 'button', verifySelector: '.new', verifyTimeout: 200 }
  const workflow = workflowOf([
    { id: 'look', type: 'snapshot' },
    { id: 'write', type: 'type', params: { tag: 'textarea', text: '台灯？' } },
    { id: 'send', type: 'click', params: sending, retryCount: 1 },
    { id: 'wait', type: 'wait', params: { condition: 'stable', value: '.answer', stableDuration: 0.3 } },
    { id: 'read', type: 'extract', params: { selector: '.answer', storeKey: 'answer' } },
  ])
  const options = { browserHost: new PageBrowser().asHost, accountId: '', userDataDir: '', track() {} }
  const { finalState } = await new WorkflowExecutor(options).execute(workflow, { question: '台灯？' })
  expect(finalState.data.answer).toBe(`<p class="answer new">${'字'.repeat(30)}完</p>`)
})

test('a login dialog is opened by its own button', async () => {
  await show(`<a aria-hidden=true onclick="seen = 1">登录</a><p>请先登录</p>
    <li aria-label="立即登录" onclick="seen = 2"></li><script>seen = 0</script>`)
  expect([await call(openLogin), await run('seen')]).toEqual([true, 2])
  await show('<button>登录须知</button>')
  expect(await call(openLogin)).toBe(false)
})

test.each([
  ['<button data-velmora-ref=1>', true],
  ['<button data-velmora-ref=1 disabled>', false],
  ['<a data-velmora-ref=1 class="btn is-disabled">x', false],
  ['<a data-velmora-ref=1 class="not-disabled">x', true],
  ['<a data-velmora-ref=1 style="pointer-events: none">x', false],
  ['<a data-velmora-ref=1 aria-disabled=true>x', false],
  ['<a>x', false],
])('%s is ready for a click: %s', async (body, ready) => {
  await show(body)
  expect(await call(clickReadiness, { ref: '1' })).toMatchObject({ ready })
})

test("the probe reports the page's content for debugging a workflow", async () => {
  await show(
    `<article class=reply data-id="${'7'.repeat(40)}">${'答'.repeat(201)}</article><button>3 篇来源</button>`,
  )
  expect(await call(pageOutline)).toMatchObject({
    title: '',
    largestParts: [{ tag: 'article', textLength: 201, data: `data-id=${'7'.repeat(30)}` }],
    sourceMarkers: ['篇来源'],
  })
  expect(await call(domProbe, { selector: 'button' })).toMatchObject({
    targetQuery: { matchedCount: 1, matched: [{ tagName: 'button', isVisible: true, disabled: false }] },
    candidateMarkdownContainers: [{ textLength: 201 }],
    candidateReferenceButtons: [{ textSnippet: '3 篇来源' }],
  })
})
