import { answerRequests } from '../../common/ipc/requests-answers'
import type { IpcRegistry } from '../../runtime/types'
import type { AnalysisRepositories } from '../analysis/repositories'
import { registerRequests } from './register'

/** The default range for list requests without dates. */
const EVERY_DAY = { startDate: '2000-01-01', endDate: '2099-12-31' }

/** Registers the handlers for stored answers, their related records and the daily index rows. */
export function registerAnswerRequests(ipc: IpcRegistry, repositories: AnalysisRepositories) {
  const {
    searchResultRepo: answers,
    searchResultProdRepo: ranks,
    searchResultRefRepo: references,
    searchResultKeywordRepo: keywords,
    contentChannelRepo: channels,
    productRepo: products,
    brandIndexRepo,
    emotionIndexRepo,
    preferenceIndexRepo,
  } = repositories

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
        ? brandIndexRepo.findByDateRange(brandId, startDate, endDate, platformCode, questionType)
        : brandIndexRepo.listByBrandId(brandId),
    'brand-indices:upsert': fields => brandIndexRepo.upsert(fields),
    'brand-indices:deleteByDate': ({ brandId, date }) => brandIndexRepo.deleteByDate(brandId, date),

    'emotion:list': ({ brandId, startDate, endDate, platformCode }) => {
      const ids = [brandId, ...products.listByBrandId(brandId).map(({ id }) => id)]
      const days = startDate && endDate ? { startDate, endDate } : EVERY_DAY
      return emotionIndexRepo.findByStats(ids, platformCode, days.startDate, days.endDate)
    },
    'emotion:upsert': fields => emotionIndexRepo.upsert(fields),
    'emotion:deleteByDate': ({ productId, date }) => emotionIndexRepo.deleteByDate(productId, date),

    'preference-indices:list': ({ brandId, startDate, endDate, platformCode }) =>
      startDate && endDate
        ? preferenceIndexRepo.findStats(brandId, platformCode, startDate, endDate)
        : preferenceIndexRepo.listByBrandId(brandId),
    'preference-indices:upsert': fields => preferenceIndexRepo.upsert(fields),
    'preference-indices:deleteByDate': ({ brandId, date }) =>
      preferenceIndexRepo.deleteByBrandAndDate(brandId, date),
  })
}
