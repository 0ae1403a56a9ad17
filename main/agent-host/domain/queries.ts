import type { Database } from 'better-sqlite3'
import type { QueryFilter, ReadDomain } from '../../../common/agent/domain-methods'
import { AppError } from '../../../common/app-error'
import { timestampToBeijingDate } from '../../../common/business-day'
import type { EmotionCategory, InsightWindow, QuestionFilter } from '../../../common/insights'
import { getPlatformCode, getPlatformName } from '../../../common/platform-names'
import { BrandIndexService } from '../../analysis/brand-index-service'
import type { InsightReader } from '../../analysis/insight-reader'
import { toUnixSeconds } from '../../analysis/related-articles'
import { analysisRepositories } from '../../analysis/repositories'
import { BrandRepo } from '../../db/brand-repo'
import { CompetitorRepo } from '../../db/competitor-repo'
import { GeoOpportunitiesRepo } from '../../db/geo-opportunities-repo'
import { GeoQuestionsRepo } from '../../db/geo-questions-repo'
import { PlatformRepo } from '../../db/platform-repo'
import { ProductRepo } from '../../db/product-repo'
import { SearchResultRepo } from '../../db/search-result-repo'
import type { Knowledge } from '../../knowledge/knowledge'
import type { DomainHandlers } from './handlers'
import { sampleTimeSeries, truncateKeywordCloud, truncateText } from './reply-limits'

const DEFAULT_WINDOW_SECONDS = 30 * 24 * 60 * 60
const ALL_QUESTION_TYPES = -1
const NO_ANSWERS =
  '这个时间、平台和问题类型没有已分析的回答，所以没有数字，也没有排名：不是 0，也不是表现差。可能没有问过，也可能还没分析完。'
const NO_MENTIONS = '这些回答都没有提到品牌，所以没有口碑的数字：不是 0 分，也不是负面。'

type Window = InsightWindow & QuestionFilter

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
  const brandInsights = new BrandIndexService(analysisRepositories(db))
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

  /** Names the days that are counted, so that the model notices when a period ends at midnight and has a day too many. */
  const describeBasis = async (query: Window) => ({
    period: `${timestampToBeijingDate(query.startTime)} 至 ${timestampToBeijingDate(query.endTime)}，首尾两天都整天计入`,
    based_on: await insightReader.read('answerBasis', query),
  })

  /**
   * Reads figures and says which answers they are computed from. Without any, the reply has no figures, because models
   * report zeros as a result and the first of them as the best.
   */
  async function readFigures<Query extends Window, Figures extends object>(
    query: Query,
    read: (query: Query) => Promise<Figures>,
    needed: 'answers' | 'mentions' = 'answers',
  ) {
    const basis = await describeBasis(query)
    if (basis.based_on[needed]) return { ...basis, ...(await read(query)) }
    return { ...basis, note: basis.based_on.answers ? NO_MENTIONS : NO_ANSWERS }
  }

  return {
    brand_identity: brandId => new BrandRepo(db).get(brandId),
    brand_products: brandId => new ProductRepo(db).listByBrandId(brandId),
    brand_competitors: brandId => new CompetitorRepo(db).listByBrandId(brandId),
    brand_questions: brandId => new GeoQuestionsRepo(db).listByBrandId(brandId),
    opportunities: brandId => new GeoOpportunitiesRepo(db).listByBrandId(brandId),

    brand_index_overview: (...filter) =>
      readFigures(ofQuestions(...filter), async query =>
        sampleTimeSeries(await insightReader.read('mentionOverview', query)),
      ),
    brand_index_competitor_compare: (...filter) =>
      readFigures(ofQuestions(...filter), query => insightReader.read('mentionCompetitors', query)),
    async brand_mention_records(brandId, filter) {
      const query = ofQuestions(brandId, filter)
      const mentionType = filter.mentionType ?? 'mentioned'
      return {
        ...(await describeBasis(query)),
        ...(await insightReader.read('mentionRecords', { ...query, ...pageOf(filter), mentionType })),
      }
    },
    answer_detail(brandId, { answerId }) {
      const answer = new SearchResultRepo(db).find(answerId ?? '')
      const detail = answer?.brand_id === brandId && brandInsights.getAnswerDetail(answer.id)
      if (detail) return { ...detail, date_time: toUnixSeconds(detail.date_time) }
      throw new AppError(
        'not_found',
        '没有这个回答。answer_detail 需要 filter.answerId，取自 brand_mention_records 的 result_id',
      )
    },

    emotion_overview: (...filter) =>
      readFigures(inWindow(...filter), query => insightReader.read('emotionOverview', query), 'mentions'),
    emotion_trend: (...filter) =>
      readFigures(
        inWindow(...filter),
        async query => sampleTimeSeries(await insightReader.read('emotionTrend', query)),
        'mentions',
      ),
    emotion_keyword_cloud: (...filter) =>
      readFigures(
        inWindow(...filter),
        async query => truncateKeywordCloud(await insightReader.read('emotionKeywords', query)),
        'mentions',
      ),
    emotion_platform_compare: (...filter) =>
      readFigures(inWindow(...filter), query => insightReader.read('emotionPlatforms', query), 'mentions'),
    emotion_competitor_rank: (...filter) =>
      readFigures(inWindow(...filter), query => insightReader.read('emotionCompetitors', query)),
    emotion_answers(brandId, filter) {
      const emotionCategory = requireEmotionCategory(filter)
      return readFigures(inWindow(brandId, filter), async query => {
        const pageNumbers = pageOf(filter, { usual: 10, largest: 30 })
        const page = await insightReader.read('emotionAnswers', { ...query, ...pageNumbers, emotionCategory })
        return {
          ...page,
          item: page.item.map(answer => ({ ...answer, summary: truncateText(answer.summary) })),
        }
      })
    },

    preference_overview: (...filter) =>
      readFigures(ofQuestions(...filter), query => insightReader.read('sourceOverview', query)),
    preference_source_distribution: (...filter) =>
      readFigures(ofQuestions(...filter), query => insightReader.read('sourceDistribution', query)),
    preference_website_rank: (brandId, filter) =>
      readFigures(ofQuestions(brandId, filter), query =>
        insightReader.read('websiteRank', { ...query, ...pageOf(filter) }),
      ),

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
