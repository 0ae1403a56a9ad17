import type { Database } from 'better-sqlite3'
import type { Broadcast } from '../base/window-events'
import { BrandIndexService } from './brand-index-service'
import { EmotionService } from './emotion-service'
import { IndexAggregationService } from './index-aggregation-service'
import { analysisRepositories } from './repositories'
import { startAnalysis } from './start-analysis'

export type Analysis = ReturnType<typeof createAnalysis>

interface Dependencies {
  db: Database
  userDataDir: string
  /** Whether the service runs as part of the application. */
  isServiceLocal: boolean
}

/** Creates the analysis of stored answers and the queries behind the dashboards. */
export function createAnalysis({ db, userDataDir, isServiceLocal }: Dependencies) {
  const repositories = analysisRepositories(db)
  return {
    repositories,
    brandInsights: new BrandIndexService(repositories),
    emotionInsights: new EmotionService(repositories),
    indices: new IndexAggregationService(repositories),
    /** Starts analysing new answers. Returns the function that stops it. */
    start: (broadcast: Broadcast) => startAnalysis(repositories, { userDataDir, isServiceLocal }, broadcast),
  }
}
