import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { Desktop } from '../e2e/support/desktop'
import { CONVERSATION, EDITOR, openConversation, STOP_BUTTON } from '../e2e/support/open-conversation'
import { median } from './support/figures'
import { report } from './support/report'

const MESSAGES = 2000
const FILES = 10_000
const RUNS = 5
const PARAGRAPH =
  '### 净泉\n\n**滤芯**寿命长，出水快，[详情](https://a.cn)。选购要看售后服务。\n\n- 安静\n- 省水\n\n'

type Chat = Awaited<ReturnType<typeof openConversation>>

/** A conversation of 2,000 messages in the running application: opening it, streaming into it, and mentions. */
export default async function conversation() {
  const desktop = new Desktop()
  await desktop.start()
  const files = Array.from({ length: FILES }, (_, index) => `materials/${index % 100}/资料${index}.md`)
  const chat = await openConversation(desktop, files)
  try {
    await measureMentions(chat.page)
    const thread = await fillConversation(chat, desktop)
    await measureOpening(chat.page, thread)
    report('idle page', await measureFrames(chat.page, () => new Promise(done => setTimeout(done, 5000))))
    await measureStreaming(chat, '2,000 tokens at 200 a second', PARAGRAPH.repeat(70), 2)
    await measureStreaming(chat, '100 KB at 200 pieces a second', PARAGRAPH.repeat(860), 15)
  } finally {
    await desktop.stop()
    await chat.stop()
  }
}

async function fillConversation(chat: Chat, desktop: Desktop) {
  chat.model.add('好的')
  await chat.say('你好')
  await chat.page.waitForSelector('[aria-label=重新生成]', { timeout: 120_000 })
  const accounts = join(desktop.userDataDir, 'accounts')
  const [accountId] = readdirSync(accounts)
  const [{ threadId }] = JSON.parse(readFileSync(join(accounts, accountId, 'chat-index.json'), 'utf8'))
  const thread = { threadId: threadId as string, accountId, brandId: chat.brandId }
  const messages = Array.from({ length: MESSAGES }, (_, index) =>
    index % 2
      ? {
          id: `m${index}`,
          type: 'ai',
          content: PARAGRAPH,
          additional_kwargs: { reasoning_content: '推荐。' },
        }
      : { id: `m${index}`, type: 'human', content: '滤芯？' },
  )
  await chat.page.evaluate(call => electronAgentTransport.request(call).then(() => {}), {
    ...thread,
    type: 'state.update',
    payload: { values: { messages } },
  })
  return thread
}

async function measureOpening(page: Page, thread: object) {
  const { opened, read } = await page.evaluate(
    async (thread, runs) => {
      const press = (label: string) =>
        [...document.querySelectorAll<HTMLElement>('nav button')]
          .find(button => button.textContent.startsWith(label))!
          .click()
      const until = async (hasRows: boolean) => {
        do await new Promise(requestAnimationFrame)
        while (!!document.querySelector('[data-row=answer]') !== hasRows)
      }
      const times = { opened: [] as number[], read: [] as number[] }
      for (let run = 0; run < runs; run++) {
        press('新对话')
        await until(false)
        let start = performance.now()
        await electronAgentTransport.request({ ...thread, type: 'state.get' })
        times.read.push(performance.now() - start)
        start = performance.now()
        press('标题')
        await until(true)
        times.opened.push(performance.now() - start)
      }
      return times
    },
    thread,
    RUNS,
  )
  report(
    `opening ${MESSAGES} messages`,
    `${median(opened)} ms; reading their state alone: ${median(read)} ms`,
  )
}

async function measureStreaming(
  { page, model, say }: Chat,
  name: string,
  answer: string,
  pieceLength: number,
) {
  const heapInMegabytes = async () => {
    await (await page.createCDPSession()).send('HeapProfiler.collectGarbage')
    return ((await page.metrics()).JSHeapUsedSize! / 2 ** 20).toFixed(1)
  }
  const before = await heapInMegabytes()
  model.add({ text: answer.match(new RegExp(`[^]{1,${pieceLength}}`, 'g'))!, pauseMs: 5 })
  await say(name)
  await page.waitForSelector(`${CONVERSATION} [data-row=human] + [data-row=answer]:not(:has(button))`, {
    timeout: 120_000,
  })
  const frames = await measureFrames(page, () =>
    page.waitForSelector(STOP_BUTTON, { hidden: true, timeout: 300_000 }),
  )
  report(name, `${frames}; heap ${before} to ${await heapInMegabytes()} MB`)
}

async function measureFrames(page: Page, during: () => Promise<unknown>) {
  const recording = await page.evaluateHandle(() => {
    const state = { gaps: [] as number[], isOn: true }
    let last = performance.now()
    requestAnimationFrame(function note() {
      state.gaps.push(performance.now() - last)
      last = performance.now()
      if (state.isOn) requestAnimationFrame(note)
    })
    return state
  })
  await during()
  const gaps = await recording.evaluate(state => Object.assign(state, { isOn: false }).gaps)
  const slow = gaps.filter(gap => gap > 50).length
  return `${slow} of ${gaps.length} frames above 50 ms, the longest ${Math.max(...gaps).toFixed(0)} ms`
}

async function measureMentions(page: Page) {
  await page.focus(EDITOR)
  await page.keyboard.type('@')
  await page.waitForSelector('[role=option]:nth-child(52)', { timeout: 120_000 })
  const timeKeys = (text: string) =>
    page.evaluate(async text => {
      const times = []
      for (const character of text) {
        await new Promise(requestAnimationFrame)
        const start = performance.now()
        document.execCommand('insertText', false, character)
        await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
        times.push(performance.now() - start)
      }
      return times
    }, text)
  const searching = median(await timeKeys('资料1234'))
  const plain = median(await timeKeys(' 普通的文字输入'))
  report(`a key press to its frame, searching ${FILES} files`, `${searching} ms; in plain text: ${plain} ms`)
}
