import type { Database } from 'better-sqlite3'
import { answerRequests } from '../../common/ipc/requests-answers'
import type { IpcRegistry } from '../../runtime/types'
import { GeoBrandIndicesRepo } from '../db/geo-brand-indices-repo'
import { GeoContentChannelsRepo } from '../db/geo-content-channels-repo'
import { GeoEmotionIndicesRepo } from '../db/geo-emotion-indices-repo'
import { GeoPreferenceIndicesRepo } from '../db/geo-preference-indices-repo'
import { ProductRepo } from '../db/product-repo'
import { SearchResultKeywordRepo } from '../db/search-result-keyword-repo'
import { SearchResultProdRepo } from '../db/search-result-prod-repo'
import { SearchResultRefRepo } from '../db/search-result-ref-repo'
import { SearchResultRepo } from '../db/search-result-repo'
import { registerRequests } from './register'

/** For a list that names no days. */
const EVERY_DAY = { startDate: '2000-01-01', endDate: '2099-12-31' }

/** The stored answers with their parts, and the rows of the daily indices. */
export function registerAnswerRequests(ipc: IpcRegistry, db: Database) {
  const answers = new SearchResultRepo(db)
  const ranks = new SearchResultProdRepo(db)
  const references = new SearchResultRefRepo(db)
  const keywords = new SearchResultKeywordRepo(db)
  const channels = new GeoContentChannelsRepo(db)
  const products = new ProductRepo(db)
  const brandIndices = new GeoBrandIndicesRepo(db)
  const emotionIndices = new GeoEmotionIndicesRepo(db)
  const preferenceIndices = new GeoPreferenceIndicesRepo(db)

  registerRequests(ipc, answerRequests, {
    'search-results:list': ({ brandId }) => answers.listByBrandId(brandId),
    'search-results:get': ({ id }) => answers.get(id),
    'search-results:create': fields => answers.create(fields),
    'search-results:delete': ({ id }) => answers.delete(id),
    'search-result-prods:list': ({ searchResultId }) => ranks.listBySearchResultId(searchResultId),
    'search-result-prods:create': fields => ranks.create(fields),
    'search-result-refs:list': ({ searchResultId }) => references.listBySearchResultId(searchResultId),
    'search-result-refs:create': fields => references.create(fields),
    'search-result-keywords:list': ({ searchResultId }) => keywords.listBySearchResultId(searchResultId),
    'search-result-keywords:create': fields => keywords.create(fields),

    'content-channels:list': () => channels.list(),
    'content-channels:get': ({ id }) => channels.get(id),
    'content-channels:create': fields => channels.create(fields),
    'content-channels:getByIDs': ({ ids }) => channels.getByIDs(ids),

    'brand-indices:list': ({ brandId, startDate, endDate, platformCode, questionType }) =>
      startDate && endDate
        ? brandIndices.findByDateRange(brandId, startDate, endDate, platformCode, questionType)
        : brandIndices.listByBrandId(brandId),
    'brand-indices:upsert': fields => brandIndices.upsert(fields),
    'brand-indices:deleteByDate': ({ brandId, date }) => brandIndices.deleteByDate(brandId, date),

    'emotion:list': ({ brandId, startDate, endDate, platformCode }) => {
      const ids = [brandId, ...products.listByBrandId(brandId).map(({ id }) => id)]
      const days = startDate && endDate ? { startDate, endDate } : EVERY_DAY
      return emotionIndices.findByStats(ids, platformCode, days.startDate, days.endDate)
    },
    'emotion:upsert': fields => emotionIndices.upsert(fields),
    'emotion:deleteByDate': ({ productId, date }) => emotionIndices.deleteByDate(productId, date),

    'preference-indices:list': ({ brandId, startDate, endDate, platformCode }) =>
      startDate && endDate
        ? preferenceIndices.findStats(brandId, platformCode, startDate, endDate)
        : preferenceIndices.listByBrandId(brandId),
    'preference-indices:upsert': fields => preferenceIndices.upsert(fields),
    'preference-indices:deleteByDate': ({ brandId, date }) =>
      preferenceIndices.deleteByBrandAndDate(brandId, date),
  })
}
