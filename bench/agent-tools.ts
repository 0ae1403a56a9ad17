import { join } from 'node:path'
import { READ_DOMAINS } from '../common/agent/domain-methods'
import { MS_PER_DAY } from '../common/business-day'
import { Desktop } from '../e2e/support/desktop'
import { openConversation } from '../e2e/support/open-conversation'
import type { DomainContext } from '../main/agent-host/domain/handlers'
import { createQueryHandlers, type QueryDependencies } from '../main/agent-host/domain/queries'
import { createAnalysis } from '../main/analysis/analysis'
import { InsightReader } from '../main/analysis/insight-reader'
import { createPublishRecords } from '../main/publishing/records/publish-records'
import { BRAND_ID, LAST_DAY, withAnswers } from './support/answers'
import { median } from './support/figures'
import { report } from './support/report'
import { timeWithStall } from './support/stalls'

const CALLS = 15

/** What the agent's queries cost the main process, and what a tool call adds to a browser operation. */
export default async function agentTools() {
  await readDomains()
  await evaluateInPage()
}

function readDomains() {
  return withAnswers({ answers: 100_000, days: 90, competitors: 3, references: 3 }, async (db, file) => {
    const analysis = createAnalysis({ db, userDataDir: '', isServiceLocal: true })
    analysis.indices.backfillIndices()
    const insightReader = new InsightReader(join(import.meta.dirname, '../out/main/insight-thread.js'), file)
    const { queryDbData } = createQueryHandlers({
      db,
      insightReader,
      publishRecords: createPublishRecords({ db, userDataDir: '', broadcast() {}, async settlePayments() {} })
        .service,
    } as unknown as QueryDependencies)
    const filter = {
      startTime: (LAST_DAY - 89 * MS_PER_DAY) / 1000,
      endTime: LAST_DAY / 1000,
      emotionCategory: 2,
    }

    for (const domain of READ_DOMAINS) {
      let reply = ''
      const time = await timeWithStall(async () => {
        const { data } = await queryDbData({ domain, filter }, { brandId: BRAND_ID } as DomainContext)
        reply = JSON.stringify(data)
      })
      report(domain, `${time}, ${(Buffer.byteLength(reply) / 1024).toFixed(1)} KB`)
    }
    await insightReader.stop()
  })
}

async function evaluateInPage() {
  const expression = '() => document.title'
  const calls = {
    'a turn with browser_evaluate': { name: 'browser_evaluate', args: { expression } },
    'a turn with a tool that stays in the worker': { name: 'update_scheduled_task', args: { task_id: '' } },
  }
  const plan = Array.from({ length: CALLS }, () => Object.values(calls)).flat()
  const requestTimes: number[] = []
  const desktop = new Desktop()
  await desktop.start()
  const chat = await openConversation(desktop, [], () => {
    const call = plan[requestTimes.push(performance.now()) - 1]
    return call ? { toolCalls: [call] } : '测完了'
  })
  await chat.page.evaluate(() => electronBrowserAPI.navigate({ url: 'about:blank' }))

  const direct: number[] = []
  for (let call = 0; call < CALLS; call++)
    direct.push(
      await chat.page.evaluate(async expression => {
        const start = performance.now()
        const { error } = await electronBrowserAPI.cdpCommand({
          method: 'Runtime.evaluate',
          params: { expression },
        })
        if (error) throw new Error(error.message)
        return performance.now() - start
      }, `(${expression})()`),
    )
  report('the operation in the main process, asked for by the window', `${median(direct)} ms`)

  await chat.say('测量')
  await chat.page.waitForSelector('::-p-text(测完了)', { timeout: 120_000 })
  const turns = plan.map((_, index) => requestTimes[index + 1] - requestTimes[index])
  for (const [name, call] of Object.entries(calls))
    report(name, `${median(turns.filter((_, index) => plan[index] === call))} ms`)
  await chat.stop()
  await desktop.stop()
}
