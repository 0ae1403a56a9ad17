import type { Database } from 'better-sqlite3'
import type { QueryFilter, ReadDomain } from '../../../common/agent/domain-methods'
import { AppError } from '../../../common/app-error'
import type { EmotionCategory } from '../../../common/insights'
import { getPlatformCode, getPlatformName } from '../../../common/platform-names'
import type { InsightReader } from '../../analysis/insight-reader'
import { BrandRepo } from '../../db/brand-repo'
import { CompetitorRepo } from '../../db/competitor-repo'
import { GeoOpportunitiesRepo } from '../../db/geo-opportunities-repo'
import { GeoQuestionsRepo } from '../../db/geo-questions-repo'
import { PlatformRepo } from '../../db/platform-repo'
import { ProductRepo } from '../../db/product-repo'
import type { Knowledge } from '../../knowledge/knowledge'
import type { DomainHandlers } from './handlers'
import { sampleTimeSeries, truncateKeywordCloud, truncateText } from './reply-limits'

const DEFAULT_WINDOW_SECONDS = 30 * 24 * 60 * 60
const ALL_QUESTION_TYPES = -1

export interface QueryDependencies {
  db: Database
  insightReader: Pick<InsightReader, 'read'>
  knowledge: Pick<Knowledge, 'search'>
  publishRecords: { assertBrandExists(brandId: string): void }
}

/** Creates the methods that read a brand's data and search its knowledge base. */
export function createQueryHandlers(dependencies: QueryDependencies) {
  const readers = createReaders(dependencies)
  return {
    queryDbData: async ({ domain, filter }, { brandId }) => ({
      data: await readers[domain](brandId, filter ?? {}),
    }),

    // Documents carry no tags, so a search with the agent's tags would never find anything.
    knowledgeSearch: async ({ tags: _, ...parameters }) => ({
      data: await dependencies.knowledge.search(parameters),
    }),
  } satisfies DomainHandlers
}

function createReaders({
  db,
  insightReader,
  publishRecords,
}: QueryDependencies): Record<ReadDomain, (brandId: string, filter: QueryFilter) => unknown> {
  const inWindow = (brandId: string, { startTime, endTime, platformCode }: QueryFilter) => {
    const now = Math.floor(Date.now() / 1000)
    return {
      brandId,
      startTime: startTime ?? now - DEFAULT_WINDOW_SECONDS,
      // Models fill in 0 or an empty text for what they mean to leave out. Taken literally, that would make all figures 0.
      endTime: endTime || now,
      platformCode: findPlatform(db, platformCode || 'all'),
    }
  }
  const ofQuestions = (brandId: string, filter: QueryFilter) => ({
    ...inWindow(brandId, filter),
    questionType: filter.questionType === ALL_QUESTION_TYPES ? undefined : (filter.questionType ?? 0),
  })

  return {
    brand_identity: brandId => new BrandRepo(db).get(brandId),
    brand_products: brandId => new ProductRepo(db).listByBrandId(brandId),
    brand_competitors: brandId => new CompetitorRepo(db).listByBrandId(brandId),
    brand_questions: brandId => new GeoQuestionsRepo(db).listByBrandId(brandId),
    opportunities: brandId => new GeoOpportunitiesRepo(db).listByBrandId(brandId),

    brand_index_overview: async (...query) =>
      sampleTimeSeries(await insightReader.read('mentionOverview', ofQuestions(...query))),
    brand_index_competitor_compare: async (...query) =>
      sampleTimeSeries(await insightReader.read('mentionCompetitors', ofQuestions(...query))),
    brand_mention_records: (brandId, filter) =>
      insightReader.read('mentionRecords', {
        ...ofQuestions(brandId, filter),
        ...pageOf(filter),
        mentionType: 'mentioned',
      }),

    emotion_overview: (...query) => insightReader.read('emotionOverview', inWindow(...query)),
    emotion_trend: async (...query) =>
      sampleTimeSeries(await insightReader.read('emotionTrend', inWindow(...query))),
    emotion_keyword_cloud: async (...query) =>
      truncateKeywordCloud(await insightReader.read('emotionKeywords', inWindow(...query))),
    emotion_platform_compare: (...query) => insightReader.read('emotionPlatforms', inWindow(...query)),
    emotion_competitor_rank: (...query) => insightReader.read('emotionCompetitors', inWindow(...query)),
    async emotion_answers(brandId, filter) {
      const page = await insightReader.read('emotionAnswers', {
        ...inWindow(brandId, filter),
        ...pageOf(filter, { usual: 10, largest: 30 }),
        emotionCategory: requireEmotionCategory(filter),
      })
      return {
        ...page,
        item: page.item.map(answer => ({ ...answer, summary: truncateText(answer.summary) })),
      }
    },

    preference_overview: (...query) => insightReader.read('sourceOverview', ofQuestions(...query)),
    preference_source_distribution: (...query) =>
      insightReader.read('sourceDistribution', ofQuestions(...query)),
    preference_website_rank: (brandId, filter) =>
      insightReader.read('websiteRank', { ...ofQuestions(brandId, filter), ...pageOf(filter) }),

    async article_publishes(brandId, filter) {
      const { pageNo: page, pageSize } = pageOf(filter)
      const sortBy = filter.sortBy ?? 'reference_count'
      publishRecords.assertBrandExists(brandId)
      const { items, total } = await insightReader.read('publishRecords', { brandId, page, pageSize, sortBy })
      return { items: items.map(record => ({ ...record, title: truncateText(record.title) })), total }
    },
  }
}

/** Models also name a platform instead of giving its code, or several at once, for which all figures would be 0. */
function findPlatform(db: Database, text: string) {
  const code = getPlatformCode(text)
  // The service may offer platforms that this version does not know.
  if (code === 'all' || getPlatformName(code) !== code || new PlatformRepo(db).findByCode(code)) return code
  throw new AppError('validation', `没有平台“${text}”。platformCode 是一个平台的编码，如 deepseek，或者 all`)
}

const pageOf = ({ pageNo, pageSize }: QueryFilter, size = { usual: 20, largest: 50 }) => ({
  pageNo: pageNo ?? 1,
  pageSize: Math.min(pageSize ?? size.usual, size.largest),
})

function requireEmotionCategory({ emotionCategory }: QueryFilter) {
  if (typeof emotionCategory === 'number') return emotionCategory as EmotionCategory
  throw new AppError(
    'validation',
    'emotion_answers 需要 filter.emotionCategory（0=negative, 1=neutral, 2=positive）',
  )
}
