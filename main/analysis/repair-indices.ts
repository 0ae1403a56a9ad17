import type { Database } from 'better-sqlite3'
import { log } from '../base/log'
import { runJob } from '../base/thread-client'
import { HistoricalMentionRepairService } from './historical-mention-repair-service'
import { areIndicesMissing, IndexAggregationService } from './index-aggregation-service'
import type { repair } from './repair-indices-thread'
import { analysisRepositories } from './repositories'

/** Counting years of answers takes minutes on a slow computer. */
const TIMEOUT_MS = 60 * 60_000

/**
 * Counts the answers anew where an earlier version or a migration has left the indices incomplete. This takes seconds
 * for a large database, so a worker thread does it, and nothing else can write to the database meanwhile. The script is
 * `out/main/repair-indices-thread.js` in the application.
 */
export async function repairIndices(db: Database, threadScript: string) {
  const repositories = analysisRepositories(db)
  const indices = new IndexAggregationService(repositories)
  const run = (work: Parameters<typeof repair>[0]['work']) =>
    runJob<typeof repair>(threadScript, { file: db.name, work }, { timeoutMs: TIMEOUT_MS })

  await attempt('Historical mention repair', async () => {
    if (new HistoricalMentionRepairService(repositories, indices).shouldRepair()) await run('mentions')
  })
  await attempt('Index backfill', async () => {
    if (areIndicesMissing(db)) await run('indices')
  })
}

/** Logs a failure instead of throwing, so that start-up continues. */
async function attempt(name: string, work: () => Promise<void>) {
  try {
    await work()
  } catch (error) {
    log.error(`[velmora] ${name} failed:`, error)
  }
}
