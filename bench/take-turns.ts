import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { Desktop } from '../e2e/support/desktop'
import { EDITOR } from '../e2e/support/open-conversation'
import type { ModelRequest, Turn } from '../service/testing-model'
import { describeMemory, type MeasuredProcess, measureProcesses } from './support/processes'
import { report } from './support/report'
import { prepareWorkspace } from './support/workspace'

/** Memory needs about ten minutes to settle, so a leak shows only with `BENCH_MINUTES=30` or more. */
const MINUTES = Number(process.env.BENCH_MINUTES ?? 3)
/** Without a pause, a round takes about 13 seconds. `BENCH_ROUND_SECONDS=60` is the pace of a person. */
const ROUND_SECONDS = Number(process.env.BENCH_ROUND_SECONDS ?? 0)
const PERIODS = 6
const ROUNDS_PER_CONVERSATION = 5
const STEP_TIMEOUT_MS = 60_000

/**
 * Lets the agent and the user work in turn on a moving page, and reports the processes and their memory in each sixth
 * of the time.
 */
export default async function takeTurns() {
  const site = await startSite()
  const desktop = new Desktop()
  await desktop.start({ width: 1920, height: 1080, scale: 1.25 })
  const waiting: { request: ModelRequest; answer(turn: Turn): void }[] = []
  const model = await prepareWorkspace(
    desktop,
    request => new Promise(answer => waiting.push({ request, answer })),
  )
  const { page, browser, process, exited } = await desktop.open()
  const user = createUser(desktop, page)

  /** Answers the agent's next request to the model, and returns the result of its previous tool call. */
  async function agentContinues(turn: Turn) {
    await until(() => waiting.length)
    const { request, answer } = waiting.shift()!
    answer(turn)
    // The model would otherwise keep every conversation with its screenshots.
    model.requests.length = 0
    return JSON.stringify(request.body.messages.at(-1))
  }
  const agentCalls = (name: string, args = {}) => agentContinues({ toolCalls: [{ name, args }] })

  async function playRound(round: number) {
    const isNew = round % ROUNDS_PER_CONVERSATION === 0
    if (isNew) await user.click('nav button::-p-text(新对话)')
    await user.click(EDITOR, isNew ? 'welcome' : 'conversation')
    await user.enter(`round${round}`)
    await agentCalls('browser_navigate', { url: site.url })
    await agentCalls('browser_snapshot')
    await agentCalls('browser_type', { ref: '1', text: `净水${round}` })
    await agentCalls('browser_click', { ref: '2' })
    await agentCalls('browser_wait', { condition: 'text', value: `找到净水${round}` })
    await agentCalls('browser_screenshot')
    await agentCalls('browser_takeover', { reason: '请再搜索一次' })
    await delay(1500)
    await user.click('[role=dialog] button::-p-text(立即接管)')
    await user.click('web-view')
    await user.enter(`user${round}`)
    await until(() => site.queries.at(-1) === `user${round}`)
    await delay(2000)
    await user.click('[role=tabpanel] footer button')
    await agentCalls('browser_extract')
    const text = await agentContinues({ text: [...'这一轮已经完成，页面上的结果已读取。'], pauseMs: 30 })
    if (!text.includes(`找到user${round}`))
      throw new Error(`The agent did not read the user's search: ${text}`)
    await delay(2500)
  }

  try {
    await playRound(0)
    await playRound(1)
    // Every control has been located. An attached debugger would keep a record of each request in the page's memory.
    await browser.disconnect()
    for (let period = 1, round = 2, start = Date.now(); period <= PERIODS; period++) {
      const samples: MeasuredProcess[][] = []
      const minute = (MINUTES * period) / PERIODS
      let processes = 0
      do {
        await Promise.all([playRound(round++), delay(ROUND_SECONDS * 1000)])
        const sample = measureProcesses(process.pid!)
        samples.push(sample)
        // A process that has lost its parent is still found by its command line.
        const ids = new Set([...sample.map(({ id }) => String(id)), ...desktop.processes()])
        processes = Math.max(processes, ids.size)
      } while (Date.now() - start < minute * 60_000)
      report(
        `until minute ${minute.toFixed(1)}, ${round} rounds`,
        `${processes} processes, ${describeMemory(samples, 'dataMegabytes')}`,
      )
    }
  } finally {
    process.kill()
    // After a failed round, the application asks whether to stop the agent.
    await Promise.race([exited, delay(15_000)])
    await delay(1000)
    report('left after quitting', `${desktop.processes().length} processes`)
    site.stop()
    await Promise.all([model.stop(), desktop.stop()])
  }
}

/** Serves a search form with a running counter. The field lies in the middle of the page. */
async function startSite() {
  const queries: string[] = []
  const server = createServer((request, response) => {
    const query = new URL(request.url!, 'http://site').searchParams.get('q')
    if (query) queries.push(query)
    response.setHeader('content-type', 'text/html; charset=utf-8').end(`<!doctype html><title>搜索</title>
      <h1>计数 <output>0</output></h1><p>找到${query ?? ''}</p>
      <form style="position: fixed; inset: 40% 5%; display: flex; gap: 8px">
        <input name="q" style="flex: 1"><button>搜索</button>
      </form>
      <script>setInterval(() => document.querySelector('output').value++, 100)</script>`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    queries,
    stop: () => server.close().closeAllConnections(),
  }
}

/** Works with the real pointer and keyboard. Each control is located once per layout and then clicked blindly. */
function createUser(desktop: Desktop, page: Page) {
  const places = new Map<string, string[]>()
  const locate = async (selector: string) =>
    (await page.waitForSelector(selector))!.evaluate(element => {
      const { x, y, width, height } = element.getBoundingClientRect()
      const left = screenX + (outerWidth - innerWidth) / 2 + x + width / 2
      const top = screenY + outerHeight - innerHeight + y + height / 2
      return [left, top].map(place => (place * devicePixelRatio).toFixed(0))
    })
  return {
    async click(selector: string, layout = '') {
      const key = `${layout} ${selector}`
      if (!places.has(key)) places.set(key, await locate(selector))
      desktop.xdotool('mousemove', ...places.get(key)!, 'click', '1')
      await delay(1000)
    },
    async enter(text: string) {
      desktop.xdotool('type', '--delay', '80', text)
      await desktop.press('Return')
    },
  }
}

async function until(isDone: () => unknown) {
  for (const end = Date.now() + STEP_TIMEOUT_MS; !isDone(); await delay(20))
    if (Date.now() > end) throw new Error(`Timed out waiting for ${isDone}`)
}
