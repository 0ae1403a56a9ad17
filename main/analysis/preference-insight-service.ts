import { addBeijingDays, beijingDayStartIso, timestampToBeijingDate } from '../../common/business-day'
import { groupBy } from '../../common/group-by'
import type {
  CitedArticle,
  InsightWindow,
  PageNumbers,
  QuestionFilter,
  SourceDistribution,
  SourceOverview,
  WebsiteDetail,
  WebsiteRank,
} from '../../common/insights'
import { prepared } from '../db/prepared'
import { percentage } from './rates'
import { toUnixSeconds } from './related-articles'
import type { AnalysisRepositories } from './repositories'

type Query = InsightWindow & QuestionFilter

/** Reports which sites the AI platforms cite when they are asked about a brand. */
export class PreferenceInsightService {
  constructor(private readonly repositories: AnalysisRepositories) {}

  getOverview(query: Query): SourceOverview {
    const { brandId, platformCode, questionType } = query
    const { startDay, endDay } = daysOf(query)
    const channels = this.#countByChannel(query)
    const conversations = this.repositories.brandIndexRepo.findByStats(
      brandId,
      [brandId],
      platformCode,
      startDay,
      endDay,
      questionType,
    )
    const articles = this.#prepare(
      `SELECT count(url_hash) AS count, coalesce(max(answers), 0) AS mostAnswers FROM (
        SELECT url_hash, count(DISTINCT search_result_id) AS answers
        ${citations(query)} AND content_channel_id IS NOT NULL
        GROUP BY url_hash
      )`,
    ).get(parametersOf(query)) as { count: number; mostAnswers: number }
    return {
      ref_website_count: channels.reduce((sum, channel) => sum + channel.ref_website_count, 0),
      ref_article_count: articles.count,
      max_ref_article_count: articles.mostAnswers,
      conversation_total_count: conversations.reduce((sum, row) => sum + row.conversation_total_count, 0),
      content_channel_id_count: channels.length,
    }
  }

  getSourceDistribution(query: Query): SourceDistribution {
    const channels = this.#countByChannel(query)
    const nameOf = this.#findChannelNames(channels.map(channel => channel.content_channel_id))
    const counts = new Map<string, number>()
    for (const { content_channel_id, ref_website_count } of channels) {
      const name = nameOf(content_channel_id)
      counts.set(name, (counts.get(name) ?? 0) + ref_website_count)
    }
    const total = channels.reduce((sum, channel) => sum + channel.ref_website_count, 0)
    return {
      items: [...counts]
        .sort(([, a], [, b]) => b - a)
        .map(([keyword, count]) => ({ keyword, weight: percentage(count, total) })),
    }
  }

  getWebsiteRank(query: Query & PageNumbers): WebsiteRank {
    const { brandId, platformCode, questionType, pageNo, pageSize } = query
    const { startDay, endDay } = daysOf(query)
    const { items, total } = this.repositories.preferenceIndexRepo.getWebsiteRankStats(
      brandId,
      platformCode,
      startDay,
      endDay,
      pageNo,
      pageSize,
      questionType,
    )
    const nameOf = this.#findDistinctNames(this.#countByChannel(query).map(row => row.content_channel_id))
    return {
      items: items.map(({ content_channel_id, ref_website_count, citation_count }) => ({
        channel_name: nameOf(content_channel_id),
        channel_id: content_channel_id,
        reference_count: ref_website_count,
        citation_count,
      })),
      page_info: { total, pageNo, pageSize },
    }
  }

  /** Returns the cited pages of one channel, the most cited first. The hash ignores the tracking parameters of addresses. */
  getWebsiteDetail(query: Query & PageNumbers & { channelId: string }): WebsiteDetail {
    const { channelId, pageNo, pageSize } = query
    const parameters = { ...parametersOf(query), channelId, pageSize, offset: (pageNo - 1) * pageSize }
    const inChannel = `${citations(query)} AND content_channel_id = @channelId`
    const total = this.#prepare(`SELECT count(DISTINCT url_hash) ${inChannel}`)
      .pluck()
      .get(parameters) as number
    const articles = total
      ? this.#prepare(
          `SELECT ref_title, ref_summary, ref_url, platform_code, completed_at,
            count(*) AS reference_count, count(DISTINCT search_result_id) AS citation_count,
            max(EXISTS (SELECT 1 FROM geo_article_publish_matches
              WHERE search_result_ref_id = search_result_refs.id AND brand_id = @brandId)) AS is_match
          ${inChannel} AND url_hash IS NOT NULL
          GROUP BY url_hash ORDER BY reference_count DESC LIMIT @pageSize OFFSET @offset`,
        ).all(parameters)
      : []
    return {
      website_name: this.#findChannelNames([channelId])(channelId),
      items: (articles as ArticleRow[]).map(
        (article): CitedArticle => ({
          article_title: article.ref_title ?? '',
          channel: article.platform_code,
          article_url: article.ref_url ?? '',
          article_content: article.ref_summary ?? '',
          reference_count: article.reference_count,
          citation_count: article.citation_count,
          date_time: toUnixSeconds(article.completed_at),
          is_match: Boolean(article.is_match),
        }),
      ),
      page_info: { total, pageNo, pageSize },
    }
  }

  #countByChannel(query: Query) {
    const { startDay, endDay } = daysOf(query)
    const { brandId, platformCode, questionType } = query
    return this.repositories.preferenceIndexRepo.countByChannel(
      brandId,
      platformCode,
      startDay,
      endDay,
      questionType,
    )
  }

  /** A channel without a name is shown by its id. */
  #findChannelNames(ids: readonly string[]) {
    const channels = this.repositories.contentChannelRepo.getByIDs(ids)
    const names = new Map(channels.map(({ id, name }) => [id, name]))
    return (id: string) => names.get(id) || id
  }

  /** Channels with the same name are parts of one site. These names tell them apart by their host names. */
  #findDistinctNames(ids: readonly string[]) {
    const channels = this.repositories.contentChannelRepo.getByIDs(ids)
    const names = new Map<string, string>()
    for (const [name, parts] of groupBy(channels, channel => channel.name))
      for (const { id, domain } of parts)
        names.set(id, name && parts.length > 1 ? `${name}（${domain}）` : name)
    return (id: string) => names.get(id) || id
  }

  #prepare(sql: string) {
    return prepared<[object]>(this.repositories.db, sql)
  }
}

interface ArticleRow {
  ref_title: string | null
  ref_summary: string | null
  ref_url: string | null
  platform_code: string
  completed_at: string
  reference_count: number
  citation_count: number
  is_match: number
}

const daysOf = ({ startTime, endTime }: Query) => ({
  startDay: timestampToBeijingDate(startTime),
  endDay: timestampToBeijingDate(endTime),
})

/** SQL that selects the references of the brand's answers in the time range. */
const citations = ({ platformCode, questionType }: Query) => `
  FROM search_results JOIN search_result_refs ON search_result_id = search_results.id
  WHERE brand_id = @brandId AND completed_at >= @startIso AND completed_at < @endIso
    ${platformCode === 'all' ? '' : 'AND platform_code = @platformCode'}
    ${questionType === undefined ? '' : 'AND question_type = @questionType'}`

function parametersOf(query: Query) {
  const { brandId, platformCode, questionType } = query
  const { startDay, endDay } = daysOf(query)
  const endIso = beijingDayStartIso(addBeijingDays(endDay, 1))
  return { brandId, platformCode, questionType, startIso: beijingDayStartIso(startDay), endIso }
}
