import { join } from 'node:path'
import { READ_DOMAINS } from '../common/agent/domain-methods'
import { MS_PER_DAY } from '../common/business-day'
import { Desktop } from '../e2e/support/desktop'
import { openConversation } from '../e2e/support/open-conversation'
import type { DomainContext } from '../main/agent-host/domain/handlers'
import { createQueryHandlers, type QueryDependencies } from '../main/agent-host/domain/queries'
import { createAnalysis } from '../main/analysis/analysis'
import { InsightReader } from '../main/analysis/insight-reader'
import { BRAND_ID, LAST_DAY, withAnswers } from './support/answers'
import { median } from './support/figures'
import { timeWithStall } from './support/stalls'

const CALLS = 15

/** What the agent's queries cost the main process, and what a tool call adds to a browser operation. */
export default async function agentTools() {
  await readDomains()
  await takeSnapshots()
}

function readDomains() {
  return withAnswers({ answers: 100_000, days: 90, competitors: 3, references: 3 }, async (db, file) => {
    const analysis = createAnalysis({ db, userDataDir: '' })
    analysis.indices.backfillIndices()
    const insightReader = new InsightReader(join(import.meta.dirname, '../out/main/insight-thread.js'), file)
    const { queryDbData } = createQueryHandlers({ db, analysis, insightReader } as unknown as QueryDependencies)
    const filter = { startTime: (LAST_DAY - 89 * MS_PER_DAY) / 1000, endTime: LAST_DAY / 1000, emotionCategory: 2 }

    // The publish records are not derived from the answers.
    for (const domain of READ_DOMAINS.filter(domain => domain !== 'article_publishes')) {
      let reply = ''
      const time = await timeWithStall(async () => {
        const { data } = await queryDbData({ domain, filter }, { brandId: BRAND_ID } as DomainContext)
        reply = JSON.stringify(data)
      })
      console.log(`${domain}: ${time}, ${(Buffer.byteLength(reply) / 1024).toFixed(1)} KB`)
    }
    await insightReader.stop()
  })
}
