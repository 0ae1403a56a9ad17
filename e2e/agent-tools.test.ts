/*
 * Lets a scripted model call the agent's tools against a small local site, then checks what the
 * model read, what the window shows and what reached the disk. `run` fills `plan`, the model
 * callback takes one call from it per turn and gathers the replies in `results`, and `run` returns
 * them once the run is over. The tests share one application and one conversation and depend on
 * their order: the last one ends the application and counts log entries from all of them.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { writeServiceSettings } from '../service/testing'
import type { ModelRequest, Turn } from '../service/testing-model'
import { openConversation, STOP_BUTTON } from './support/open-conversation'
import { useDesktop } from './support/use-desktop'

declare global {
  var syncedDomains: string[]
}

const slow = { timeout: 30_000 }
const PROMPT = '照计划去做'
const TYPED = '护眼台灯'
/**
 * Paths whose response is still open. An entry goes when the response ends or the browser drops
 * the connection, so a test can see that a page load was really aborted.
 */
const openRequests = new Set<string>()
const site = createServer(({ url = '' }, response) => {
  openRequests.add(url)
  response.on('close', () => openRequests.delete(url))
  if (url === '/never') return
  const query = new URL(url, 'http://site').searchParams.get('q')
  response.setHeader('content-type', 'text/html; charset=utf-8')
  // Typing on this page is mirrored into its title, which the tests can read through
  // `browserStatus`.
  if (url === '/login')
    return void response.end(
      '<input id=account oninput="document.title = value"><script>account.focus()</script>',
    )
  // The field starts out filled, so the first test also shows that `browser_type` replaces the old
  // text: the result is 找到护眼台灯, without 旧.
  response.end(query ? `<article><h1>找到${query}</h1></article>` : '<form><input name=q value=旧></form>')
})
const desktop = useDesktop()
let chat: Awaited<ReturnType<typeof openConversation>>
let url: string

type Call = [name: string, args?: object]
/** The calls that the model still has to make, one per turn. */
let plan: Call[] = []
/**
 * What the tools replied in the current run, in the order of the calls.
 */
let results: string[] = []

beforeAll(async () => {
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  chat = await openConversation(desktop, ['products/台灯.md'], ({ body: { messages } }): Turn => {
    // Takes the messages from the model's last turn onwards. In a new conversation the index is
    // -1, and the slice holds just the final message.
    const latest = messages.slice(messages.findLastIndex(({ role }) => role === 'assistant'))
    // If the prompt is among them, this is a run's first turn, and tool messages next to it belong
    // to an earlier run that was stopped. They are not counted.
    if (!latest.some(({ content }) => String(content).includes(PROMPT)))
      results.push(...latest.flatMap(({ role, content }) => (role === 'tool' ? String(content) : [])))
    // With the plan used up, `name` is undefined and the model answers in plain text, which ends
    // the run.
    const [name, args] = plan.shift() ?? []
    return name ? { toolCalls: [{ name, args }] } : '好了'
  })
  writeServiceSettings(join(desktop.folder, 'service'), { ...chat.model.settings, AGENT_VISION: 'on' })
  await chat.page.evaluate(() => {
    globalThis.syncedDomains = []
    electronAgentTransport.onAppEvent(
      (_, event) => event.type === 'DomainDataSynced' && syncedDomains.push(event.domain),
    )
  })
})
afterAll(() => {
  site.close()
  return chat.stop()
})

async function begin(...calls: Call[]) {
  // A run that is still ending could take calls from the new plan, so the plan is replaced only
  // after the stop button has gone.
  await chat.page.waitForSelector(STOP_BUTTON, { hidden: true })
  plan = calls
  results = []
  await chat.say(PROMPT)
}

/** Has the agent make the calls in order, and returns what the model read in reply to each. */
async function run(...calls: Call[]) {
  const count = calls.length
  await begin(...calls)
  // A reply is recorded when the model is asked for its next turn. The closing answer follows the
  // last reply, so the end of the run needs a wait of its own.
  await expect.poll(() => results.length, slow).toBe(count)
  await chat.page.waitForSelector(STOP_BUTTON, { hidden: true })
  return results
}

const browserStatus = () => chat.page.evaluate(async () => (await electronBrowserAPI.getStatus()).data!)

test('the agent searches on a page, reads the result and sees it', async () => {
  const [closed, , snapshot, , , waited, extracted, deadRef, evaluated, screenshot] = await run(
    ['browser_snapshot'],
    ['browser_navigate', { url }],
    ['browser_snapshot'],
    ['browser_type', { ref: '1', text: TYPED }],
    ['browser_press_key', { key: 'Enter' }],
    ['browser_wait', { condition: 'text', value: '找到' }],
    ['browser_extract'],
    ['browser_click', { ref: '1' }],
    ['browser_evaluate', { expression: '() => "长".repeat(30000)' }],
    ['browser_screenshot'],
  )
  expect(closed).toContain('浏览器未打开')
  expect(JSON.parse(snapshot).interactiveElements).toMatchObject([{ ref: '1' }])
  // `waited` is only the message shown on failure: it tells how the wait before the extraction
  // went.
  expect(JSON.parse(extracted).markdown, waited).toBe(`# 找到${TYPED}`)
  // Ref 1 came from the snapshot of the form, and pressing Enter has since loaded another page.
  expect(deadRef).toContain('Element not found。恢复建议：元素未找到')
  // The result is cut as JSON text, at 20,480 characters: the opening quote and 20,479 of the
  // 30,000 letters. The closing quote is lost.
  expect(JSON.parse(evaluated)).toEqual({ value: `"${'长'.repeat(20_479)}`, truncated: true })

  const accounts = join(desktop.userDataDir, 'accounts')
  const file = /路径 (\S+)，/.exec(screenshot)![1]
  const image = readFileSync(join(accounts, readdirSync(accounts)[0], 'brands', chat.brandId, file), 'base64')
  const { content } = chat.model.requests.findLast(({ body }) => body.tools)!.body.messages.at(-1)!
  expect(content).toContainEqual({ type: 'image_url', image_url: { url: `data:image/png;base64,${image}` } })
})

test('stopping the run ends its page load and withdraws its takeover request', async () => {
  // Uses `begin`, as `run` would wait for a reply that this page never lets come.
  await begin(['browser_navigate', { url: `${url}/never` }])
  await expect.poll(() => openRequests.has('/never'), slow).toBe(true)
  await chat.page.click(STOP_BUTTON)
  await expect.poll(() => openRequests.has('/never')).toBe(false)

  await begin(['browser_navigate', { url }], ['browser_takeover', { reason: '请先登录' }])
  await chat.page.waitForSelector('::-p-text(请先登录)')
  await expect.poll(browserStatus, slow).toMatchObject({ takeoverRequested: true })
  // Calls the element's own `click()`, which reaches the button whatever lies over it.
  // `page.click` would press the mouse at its position.
  await chat.page.$eval(STOP_BUTTON, button => (button as HTMLElement).click())
  await expect.poll(async () => (await browserStatus()).takeoverRequested).toBeFalsy()
})

test('what the user types after taking over goes into the page, even if a form was open', async () => {
  const { page, accountId, brandId } = chat
  const press = (text: string) => page.locator(`::-p-text(${text})`).click()
  await page.waitForSelector(STOP_BUTTON, { hidden: true })
  await press('净泉')
  await press('新建品牌')
  await page.waitForSelector('::-p-aria(品牌名称（必填）)')
  // Set by hand, because `begin` would type into the chat while the brand form is open.
  plan = [
    ['browser_navigate', { url: `${url}/login` }],
    ['browser_takeover', { reason: '请先登录' }],
  ]
  await page.evaluate(call => electronAgentTransport.request(call), {
    accountId,
    brandId,
    threadId: 'login',
    type: 'run.start',
    params: { input: '登录' },
  })
  await press('立即接管')
  await page.waitForSelector('[role=dialog]', { hidden: true })
  // Keys go to whatever has the focus, so typing waits until the form has closed and the view is
  // focused.
  await page.waitForSelector('web-view:focus')
  await page.keyboard.type('lin')
  await expect.poll(async () => (await browserStatus()).title).toBe('lin')
  await page.evaluate(() => electronBrowserAPI.release())
  await expect.poll(browserStatus, slow).toMatchObject({ state: 'idle' })
  await page.keyboard.press('Escape')
})

test('the page stays open for a run in the background, and closes when that run ends', async () => {
  // Replaced as soon as the promise below is constructed, so it is ready before anything can call
  // it.
  let finish = () => {}
  chat.model.add(
    { toolCalls: [{ name: 'browser_navigate', args: { url } }] },
    { text: '还在使用页面', holdUntil: new Promise<void>(resolve => (finish = resolve)) },
  )
  const background = { accountId: chat.accountId, brandId: chat.brandId, threadId: 'background' }
  await chat.page.evaluate(call => electronAgentTransport.request(call), {
    ...background,
    type: 'run.start',
    params: { input: '打开页面' },
  })
  const hasOpenedPage = ({ body: { messages } }: ModelRequest) =>
    messages.some(({ content }) => content === '打开页面') && messages.at(-1)!.role === 'tool'
  await expect.poll(() => chat.model.requests.some(hasOpenedPage), slow).toBe(true)
  // A second run starts and ends in the visible conversation. Its end must not close the page that
  // the background run still uses.
  await run(['ls', { path: '/' }])
  expect(await browserStatus()).toMatchObject({ state: 'agent_control' })
  finish()
  await expect.poll(browserStatus, slow).toMatchObject({ state: 'idle' })
})

test('the agent changes the brand’s data, and the window hears of it', async () => {
  const products = [{ name: '甲', description: '' }, { name: '乙', description: '' }, { description: '' }]
  const [synced, stored, found, created] = await run(
    ['sync_domain_data', { domain: 'brand_products', data: { products } }],
    ['query_db_data', { domain: 'brand_products' }],
    ['knowledge_search', { query: '内容', tags: ['产品'] }],
    ['create_scheduled_task', { description: '新年问候', cron_expression: '0 9 1 1 *' }],
  )
  expect(JSON.parse(synced)).toMatchObject({ synced_count: 2, warnings: [{ index: 2 }] })
  expect(JSON.parse(stored)).toMatchObject([{ name: '甲' }, { name: '乙' }])
  expect(found).toContain('products/台灯.md')
  expect(created).toContain('定时任务「新年问候」已创建')
  // The list is never emptied, so no earlier test may change a domain's data.
  expect(await chat.page.evaluate(() => syncedDomains)).toEqual(['products', 'cron_tasks'])
})

test('a call is refused while the user holds the page, and the security log has every call', async () => {
  await chat.page.evaluate(async url => {
    await electronBrowserAPI.navigate({ url })
    await electronBrowserAPI.takeover()
  }, url)
  const [refused] = await run(['browser_type', { ref: '1', text: TYPED }])
  expect(refused).toContain('用户正在接管浏览器')

  chat.process.kill()
  await chat.exited
  const log = readFileSync(join(desktop.userDataDir, 'security-audit.log'), 'utf8')
  // Both counts span the whole file, so a browser call added to any test changes the first. The
  // text 护眼台灯 has four characters and was sent twice, once in the first test and once in the
  // refused call: refused calls are logged too.
  expect([log.match(/"browser_\w+"/g)?.length, log.match(/"textLength":4/g)?.length]).toEqual([18, 2])
  expect(log).not.toContain(TYPED)
})
