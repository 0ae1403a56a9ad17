import Database from 'better-sqlite3'
import { serveRequests } from '../base/serve-requests'
import { configure } from '../db/app-database'
import { HistoricalMentionRepairService } from './historical-mention-repair-service'
import { IndexAggregationService } from './index-aggregation-service'
import { analysisRepositories } from './repositories'

interface Job {
  /** The database file. */
  file: string
  work: 'mentions' | 'indices'
}

/** Each repair is one transaction, so that an interrupted one is made again at the next start. */
export async function repair({ file, work }: Job) {
  const db = new Database(file)
  try {
    configure(db)
    const repositories = analysisRepositories(db)
    const indices = new IndexAggregationService(repositories)
    if (work === 'indices') indices.backfillIndices()
    else new HistoricalMentionRepairService(repositories, indices).repairAll()
  } finally {
    db.close()
  }
}

serveRequests(repair)
