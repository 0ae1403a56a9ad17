import { readFileSync } from 'node:fs'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { ModelRequest, Turn } from '../service/testing-model'
import { CONVERSATION, EDITOR, openConversation, STOP_BUTTON } from './support/open-conversation'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
let chat: Awaited<ReturnType<typeof openConversation>>
let page: Page
/** Replies to requests for which the test has queued no turn. */
let reply: (request: ModelRequest) => Turn

beforeAll(async () => {
  chat = await openConversation(desktop, ['products/README.md', 'reports/README.md'], request =>
    reply(request),
  )
  page = chat.page
})
afterAll(() => chat.stop())
beforeEach(async () => {
  reply = () => '好的'
  await page.locator('nav button::-p-text(新对话)').click()
  await shows('共创品牌高光时刻')
})

// biome-ignore lint/performance/useDomNodeTextContent: the tests compare what is visible
const textOf = (selector: string) => page.$eval(selector, element => (element as HTMLElement).innerText)
const shows = (text: string) =>
  expect.poll(() => textOf(CONVERSATION).catch(() => ''), { timeout: 30_000 }).toContain(text)
const runEnds = () => page.waitForSelector(STOP_BUTTON, { hidden: true })
const distanceFromEnd = () =>
  page.$eval(CONVERSATION, view => view.scrollHeight - view.scrollTop - view.clientHeight)
const lastRequest = () =>
  JSON.stringify(chat.model.requests.findLast(({ body }) => body.tools)!.body.messages)
const never = new Promise(() => {})

async function pressEnterOn(selector: string) {
  await (await page.waitForSelector(selector))!.focus()
  await page.keyboard.press('Enter')
}

/** The window takes a reload by the debugger for an attempt to close it, which a run holds back. */
const reload = () => Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())])

function gate() {
  let open = () => {}
  return { opened: new Promise<void>(resolve => (open = resolve)), open: () => open() }
}

test('a run shows its steps while it works, and the same after a reload', async () => {
  const todos = [
    { content: '读取资料', status: 'completed' },
    { content: '对照竞品', status: 'in_progress' },
  ]
  const task = (description: string) => ({
    name: 'task',
    args: { description, subagent_type: 'general-purpose' },
  })
  chat.model.add(
    { reasoning: '先做计划', toolCalls: [{ name: 'write_todos', args: { todos } }] },
    {
      reasoning: '再读文件',
      toolCalls: [
        { name: 'read_file', args: { file_path: '/knowledge/products/README.md' } },
        { name: 'ls', args: { path: '/knowledge' } },
        { name: 'write_file', args: {} },
      ],
    },
    { toolCalls: [task('快的任务'), task('慢的任务')] },
  )
  const slowTask = gate()
  reply = ({ body }) => {
    const last = JSON.stringify(body.messages.at(-1))
    if (last.includes('慢的任务')) return { text: '慢的结果', holdUntil: slowTask.opened }
    return last.includes('快的任务') ? '快的结果' : '最终回答'
  }
  async function openSteps() {
    await shows('已思考 2 次，调用工具 6 次')
    await pressEnterOn('[data-row=activity] button')
    await pressEnterOn('[data-row=step]:last-child div:nth-child(2) > button')
  }
  const states = () =>
    page.$$eval('[data-row=step] [role=img][title]', icons => icons.map(icon => icon.ariaLabel))

  await chat.say('诊断')
  await openSteps()
  await shows('慢的结果')
  await expect.poll(states).toEqual(['已完成', '已完成', '失败', '已完成', '执行中'])
  slowTask.open()
  await shows('最终回答')
  await runEnds()
  const shown = { text: await textOf('[data-row=activity]'), states: await states() }
  expect(shown.text).toMatch(
    /1\/2\s已完成\s读取资料\s对照竞品.*读取文件\sREADME.md.*快的任务.*慢的任务\s+慢的结果/s,
  )
  expect(shown.states.at(-1)).toBe('已完成')

  await reload()
  await openSteps()
  expect({ text: await textOf('[data-row=activity]'), states: await states() }).toEqual(shown)
})

test('a stopped answer keeps its text, and a deleted turn leaves the context', async () => {
  chat.model.add({ text: '说到一半', holdUntil: never })
  await chat.say('要删除的问题')
  await shows('说到一半')
  await pressEnterOn(STOP_BUTTON)
  await chat.say('第二个问题')
  await shows('好的')
  await runEnds()
  expect(lastRequest()).toContain('说到一半')

  await pressEnterOn('[data-row=human] [aria-label=删除]')
  await pressEnterOn('[role=dialog] ::-p-text(确认删除)')
  await expect.poll(() => textOf(CONVERSATION)).not.toContain('说到一半')
  await chat.say('第三个问题')
  await expect.poll(lastRequest).toContain('第三个问题')
  expect(lastRequest()).not.toMatch(/要删除的问题|说到一半/)
  await runEnds()
})

test('an answer that breaks off is still there, marked as incomplete, after another conversation', async () => {
  // The agent asks the model to go on until it has no attempts left.
  chat.model.add(...Array(5).fill({ text: '断在这里', breakOff: true }))
  await chat.say('写文章')
  await shows('请重试')
  await page.locator('nav button::-p-text(新对话)').click()
  await shows('共创品牌高光时刻')
  await page.locator('nav li button').click()
  await shows('断在这里')
  await shows('回答中途断开了')
  await chat.say('接着写')
  await shows('好的')
  expect(lastRequest()).toContain('断在这里')
  await runEnds()
})

test('a streaming answer survives a reload and does not move a reader who scrolled up', async () => {
  const lines = Array.from({ length: 10_000 }, (_, index) => `第${index}行。`)
  /** The visible text lacks the sections of a long answer that are far out of view. */
  const writtenLines = () =>
    page.$eval('[data-row=answer] .markdown', answer =>
      Array.from(answer.querySelectorAll('p'), line => line.textContent),
    )
  const showsFromItsBeginning = () =>
    expect.poll(async () => (await writtenLines().catch(() => []))[0], { timeout: 60_000 }).toBe(lines[0])
  chat.model.add({ text: lines.map(line => `${line}\n\n`), pauseMs: 20 })
  await chat.say('长文')
  await shows('第40行')
  await reload()
  await showsFromItsBeginning()

  const view = (await page.$(CONVERSATION))!
  const offset = await view.evaluate(view => (view.scrollTop -= 200))
  await expect.poll(distanceFromEnd).toBeGreaterThan(400)
  await pressEnterOn(STOP_BUTTON)
  await runEnds()
  expect(await view.evaluate(view => view.scrollTop)).toBe(offset)

  const end = gate()
  chat.model.add({ text: ['不', '客气'], holdUntil: end.opened })
  await chat.say('谢谢')
  await shows('不客气')
  expect(await distanceFromEnd()).toBeLessThan(2)
  await reload()
  await shows('谢谢')
  end.open()
  await shows('不客气')
  await showsFromItsBeginning()
  const stopped = await writtenLines()
  expect(stopped).toEqual(lines.slice(0, stopped.length))
  await runEnds()
})

test('the view follows a long streaming answer to its end', async () => {
  // Long enough that most sections leave the view and their layout is skipped.
  const paragraph = '### 净泉\n\n**滤芯**寿命长，出水快。选购要看售后服务。\n\n- 安静\n- 省水\n\n'
  chat.model.add({ text: [...Array(400).fill(paragraph), '全文完'], pauseMs: 5 })
  await chat.say('长文')
  await shows('全文完')
  await runEnds()
  await expect.poll(distanceFromEnd).toBeLessThan(2)
})

test('copied text keeps its structure and leaves the styles of the window behind', async () => {
  chat.model.add('**结论**：[产品](knowledge/products/README.md)\n\n- 甲\n- 乙')
  await chat.say('总结')
  await shows('由 AI 生成')
  await runEnds()
  const copy = (selector: string) =>
    page.evaluate(selector => {
      let html = ''
      const read = ({ clipboardData }: ClipboardEvent) => (html = clipboardData!.getData('text/html'))
      document.addEventListener('copy', read, { once: true })
      getSelection()!.selectAllChildren(document.querySelector(selector)!)
      document.execCommand('copy')
      return html.replace(/\n|<\/?div[^>]*>/g, '')
    }, selector)
  expect(await copy('.markdown ul')).toBe('<ul><li>甲</li><li>乙</li></ul>')
  expect(await copy('[data-row=answer]')).toBe(
    '<p><strong>结论</strong>：产品</p><ul><li>甲</li><li>乙</li></ul>',
  )
})

function signalAgent(signal: NodeJS.Signals) {
  const { pid } = chat.process
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ')
  process.kill(Number(children.find(id => desktop.commandOf(id).includes('worker/start'))), signal)
}

test('a message that finds the agent hung is answered after a retry', async () => {
  reply = () => '好的\n\n'.repeat(40)
  signalAgent('SIGSTOP')
  await chat.say('还在吗')
  await shows('智能体没有回应')
  await pressEnterOn('[role=status] button::-p-text(重试)')
  await shows('好的')
  expect(lastRequest()).toContain('还在吗')
  await runEnds()
  expect(await textOf(CONVERSATION)).not.toContain('没有回应')

  signalAgent('SIGSTOP')
  await chat.say('第二句')
  await page.click(CONVERSATION)
  await shows('智能体没有回应')
  expect(await distanceFromEnd()).toBeLessThan(2)
  await pressEnterOn('[role=status] button::-p-text(重试)')
  await expect.poll(() => textOf(EDITOR), { timeout: 30_000 }).toBe('第二句')
  await pressEnterOn(EDITOR)
  await expect.poll(lastRequest, { timeout: 30_000 }).toContain('第二句')
  await runEnds()
})

test('a question goes on once there is a key, and again after its agent was killed', async () => {
  chat.setModel(false)
  await chat.say('你好')
  await shows('填写密钥后即可开始')
  await runEnds()
  chat.model.add({ text: '说到一半', holdUntil: never })
  chat.setModel(true)
  await shows('说到一半')
  expect((await textOf(CONVERSATION)).split('你好')).toHaveLength(2)

  signalAgent('SIGKILL')
  await shows('连接已断开')
  await runEnds()
  await pressEnterOn('[role=alert] button::-p-text(重试)')
  await shows('好的')
  await runEnds()
  expect(await textOf(CONVERSATION)).not.toContain('Agent 运行出错')
})

test('keys go to the composer after the start and after the choice of a conversation', async () => {
  const newChat = 'nav button::-p-text(新对话)'
  const writes = async (text: string) => {
    await page.keyboard.type(text)
    expect(await textOf(EDITOR)).toBe(text)
    for (const _ of text) await page.keyboard.press('Backspace')
  }
  const hasFocus = () => page.$eval(EDITOR, editor => editor === document.activeElement)
  await chat.say('你好')
  await shows('好的')
  await runEnds()
  await reload()
  await shows('好的')
  await writes('start')
  await page.locator(newChat).click()
  await writes('new')
  // The empty conversation already shows.
  await page.locator(newChat).click()
  await writes('again')
  await pressEnterOn('nav li button')
  await shows('好的')
  await writes('chosen')

  const end = gate()
  chat.model.add({ text: '说到一半', holdUntil: end.opened })
  await chat.say('再来')
  await shows('说到一半')
  await page.focus(newChat)
  end.open()
  await runEnds()
  expect(await hasFocus()).toBe(false)

  // Its button goes with the deleted conversation.
  await pressEnterOn('nav li:has([aria-current=true]) [aria-label=删除]')
  await pressEnterOn('[role=dialog] ::-p-text(确认)')
  await page.waitForSelector('[role=dialog]', { hidden: true })
  await writes('deleted')
})

test('keys go to the composer after a suggestion, a new name and the request for a scheduled task', async () => {
  const arrives = async (text: string) => {
    await page.waitForSelector(`${EDITOR}:focus`)
    await page.keyboard.type(text)
    await expect.poll(() => textOf(EDITOR)).toBe(text)
    for (const _ of text) await page.keyboard.press('Backspace')
  }
  await page.click(`${CONVERSATION} button`)
  await shows('好的')
  await runEnds()
  await arrives('suggested')

  await page.hover('nav li:has([aria-current=true])')
  await page.click('nav li:has([aria-current=true]) [aria-label=重命名]')
  await page.keyboard.type('新名字\n')
  await page.waitForSelector('main h2 ::-p-text(新名字)')
  await arrives('renamed')

  await page.click('[aria-label=最大化右侧面板]')
  await page.click('[data-tab=cron]')
  await page.locator('[role=tabpanel] button::-p-text(新建)').click()
  await shows('好的')
  await arrives('task')
})

test('mentions become chips that are deleted whole and sent each with its own path', async () => {
  async function mention(...keys: ('ArrowUp' | 'Enter')[]) {
    await page.keyboard.type('@File:read')
    await page.waitForSelector('[role=option]:nth-child(2)')
    for (const key of keys) await page.keyboard.press(key)
  }
  await page.focus(EDITOR)
  await mention('Enter')
  await mention('ArrowUp', 'Enter')
  await mention('Enter')
  await page.keyboard.press('Backspace')
  await page.keyboard.type('/seo')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await shows('好的')
  const tag = (folder: string) =>
    `<attachment path="knowledge/${folder}/README.md">[文件: README.md]</attachment>`
  expect(lastRequest()).toContain(
    JSON.stringify(`${tag('products')}${tag('reports')}请对当前品牌官网进行 SEO 诊断`),
  )
  await runEnds()
})

test('Enter does not send while a word is composed, and input beyond the limit is refused', async () => {
  const input = await page.createCDPSession()
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  const paste = (text: string) =>
    page.$eval(
      EDITOR,
      (editor, text) => {
        const clipboardData = new DataTransfer()
        clipboardData.setData('text/plain', text)
        editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
      },
      text,
    )
  const draft = () => page.$eval(EDITOR, editor => editor.textContent)
  const refusals = () =>
    page.$$eval('[data-sonner-toast]', all => all.filter(toast => /6000/.test(toast.textContent)).length)

  await page.focus(EDITOR)
  await compose('nihao')
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await page.keyboard.sendCharacter('你好')
  expect(await draft()).toBe('你好')

  await paste(`${'a'.repeat(5996)}\nb`)
  await page.keyboard.type('cd')
  await expect.poll(refusals).toBe(1)
  await compose('zi')
  await page.keyboard.sendCharacter('字')
  await expect.poll(refusals).toBe(2)
  await paste('e')
  await expect.poll(refusals).toBe(3)
  expect(await draft()).toBe(`你好${'a'.repeat(5996)}bc`)
  expect(await page.$('[data-row=human]')).toBeNull()
})

// This test comes last, because it takes the display away.
test('an unfinished answer is kept when the desktop session ends', async () => {
  chat.model.add({ text: '说到一半', holdUntil: never })
  await chat.say('你好')
  await shows('说到一半')
  desktop.endSession()
  expect(await chat.exited).toBe(0)

  await desktop.start()
  page = (await chat.openAgain()).page
  await shows('说到一半')
})
