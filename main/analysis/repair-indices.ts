import type { Database } from 'better-sqlite3'
import { log } from '../base/log'
import { runJob } from '../base/thread-client'
import { HistoricalMentionRepairService } from './historical-mention-repair-service'
import { areIndicesMissing, IndexAggregationService } from './index-aggregation-service'
import type { repairFile } from './repair-indices-thread'
import { analysisRepositories } from './repositories'

/** Counting years of answers takes minutes on a slow computer. */
const TIMEOUT_MS = 60 * 60_000

export type Repair = 'mentions' | 'indices'

/**
 * Counts the answers anew where an earlier version or a migration has left the indices incomplete. That takes seconds
 * for a large database, so a worker thread does it, and nothing else can write to the database meanwhile. The script is
 * `out/main/repair-indices-thread.js` in the application.
 */
export async function repairIndices(db: Database, threadScript: string) {
  const run = async (name: Repair) => {
    const hasAnswers = db.prepare('SELECT 1 FROM search_results').get()
    if (!hasAnswers) return repair(db, name) // The first start need not wait for a thread.
    await runJob<typeof repairFile>(threadScript, { file: db.name, name }, { timeoutMs: TIMEOUT_MS })
  }
  await attempt('Historical mention repair', async () => {
    if (servicesOf(db).mentionRepair.shouldRepair()) await run('mentions')
  })
  await attempt('Index backfill', async () => {
    if (areIndicesMissing(db)) await run('indices')
  })
}

/** Each repair is one transaction, so that an interrupted one is made again at the next start. */
export function repair(db: Database, name: Repair) {
  const { indices, mentionRepair } = servicesOf(db)
  if (name === 'indices') indices.backfillIndices()
  else mentionRepair.repairAll()
}

function servicesOf(db: Database) {
  const repositories = analysisRepositories(db)
  const indices = new IndexAggregationService(repositories)
  return { indices, mentionRepair: new HistoricalMentionRepairService(repositories, indices) }
}

/** Logs a failure instead of throwing, so that start-up continues. */
async function attempt(name: string, work: () => Promise<void>) {
  try {
    await work()
  } catch (error) {
    log.error(`[velmora] ${name} failed:`, error)
  }
}
