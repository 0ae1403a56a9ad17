import type { Database } from 'better-sqlite3'
import { AnalysisJobRepo } from '../db/analysis-job-repo'
import { BrandRepo } from '../db/brand-repo'
import { CompetitorRepo } from '../db/competitor-repo'
import { GeoBrandIndicesRepo } from '../db/geo-brand-indices-repo'
import { GeoContentChannelsRepo } from '../db/geo-content-channels-repo'
import { GeoEmotionIndicesRepo } from '../db/geo-emotion-indices-repo'
import { GeoPreferenceIndicesRepo } from '../db/geo-preference-indices-repo'
import { GeoQuestionsRepo } from '../db/geo-questions-repo'
import { ProductRepo } from '../db/product-repo'
import { SearchResultKeywordRepo } from '../db/search-result-keyword-repo'
import { SearchResultProdRepo } from '../db/search-result-prod-repo'
import { SearchResultRefRepo } from '../db/search-result-ref-repo'
import { SearchResultRepo } from '../db/search-result-repo'

/** Creates all repositories that the analysis uses, on one connection. */
export const analysisRepositories = (db: Database) => ({
  db,
  jobRepo: new AnalysisJobRepo(db),
  searchResultRepo: new SearchResultRepo(db),
  searchResultProdRepo: new SearchResultProdRepo(db),
  searchResultRefRepo: new SearchResultRefRepo(db),
  searchResultKeywordRepo: new SearchResultKeywordRepo(db),
  contentChannelRepo: new GeoContentChannelsRepo(db),
  brandRepo: new BrandRepo(db),
  productRepo: new ProductRepo(db),
  competitorRepo: new CompetitorRepo(db),
  questionRepo: new GeoQuestionsRepo(db),
  brandIndexRepo: new GeoBrandIndicesRepo(db),
  emotionIndexRepo: new GeoEmotionIndicesRepo(db),
  preferenceIndexRepo: new GeoPreferenceIndicesRepo(db),
})

export type AnalysisRepositories = ReturnType<typeof analysisRepositories>
