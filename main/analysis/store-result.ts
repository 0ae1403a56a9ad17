import { AppError } from '../../common/app-error'
import type { SearchResultRef } from '../../common/schemas/answers'
import { type DeepAnalysisResult, deepAnalysisResultSchema } from '../../common/schemas/deep-analysis'
import { log } from '../base/log'
import type { AnalysisJob } from '../db/analysis-job-repo'
import type { IndexAggregationService } from './index-aggregation-service'
import { computeHitAliases, resolveProductId } from './names'
import type { AnalysisRepositories } from './repositories'

export function validateDeepAnalysisResult(value: unknown): DeepAnalysisResult {
  const { success, data, error } = deepAnalysisResultSchema.safeParse(value)
  if (success) return data
  const issues = error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`)
  throw new AppError('validation', 'DeepAnalysis 返回结果格式无效', { error: issues.join('; ') })
}

/** The default sentiment for subjects that a result does not rate. */
const NEUTRAL = 1

/**
 * Stores the service's analysis of an answer, completes the job and rebuilds the answer's day, all in one
 * transaction. It replaces any earlier result.
 */
export function persistAnalysisResult(
  repositories: AnalysisRepositories,
  indices: IndexAggregationService,
  job: Pick<AnalysisJob, 'id' | 'search_result_id'>,
  result: DeepAnalysisResult,
  { deaggregateFirst = false } = {},
) {
  const { db, jobRepo, searchResultRepo, searchResultProdRepo, searchResultKeywordRepo } = repositories
  const answer = searchResultRepo.get(job.search_result_id)
  const { id: searchResultId, brand_id: brandId, product_id: productId } = answer
  if (productId && !repositories.productRepo.find(productId)) {
    log.warn('[SearchResultAnalysisService] 产品已删除，跳过分析结果持久化:', {
      jobId: job.id,
      searchResultId,
      productId,
    })
    jobRepo.markCompleted(job.id)
    return
  }
  const brand = repositories.brandRepo.find(brandId)
  const brandAliases = brand?.aliases ?? []
  const competitors = repositories.competitorRepo.listByBrandId(brandId)
  const sentimentOf = (id: string) =>
    result.sentiments.find(({ product_id }) => product_id === id)?.sentiment ?? NEUTRAL

  db.transaction(() => {
    if (deaggregateFirst) indices.deaggregate(searchResultId)
    linkReferences(repositories, searchResultId, result)

    searchResultProdRepo.deleteBySearchResultId(searchResultId)
    const subjects = new Map<string, string>()
    for (const product of result.products) {
      const subject = resolveProductId(product, competitors, brandId, brand?.name, brandAliases)
      if (!subject.product_id) continue
      if (product.id !== null) subjects.set(product.id, subject.product_id)
      searchResultProdRepo.create({
        search_result_id: searchResultId,
        ...subject,
        product_name: (subject.product_id === brandId && brand?.name) || product.name,
        rank: product.rank,
        sentiment: sentimentOf(subject.product_id),
      })
    }

    searchResultKeywordRepo.deleteBySearchResultId(searchResultId)
    const known = new Set([brandId, ...competitors.map(({ id }) => id)])
    for (const { product_id, sentiment_kws } of result.sentiments) {
      const owner = subjects.get(product_id) ?? product_id
      if (!known.has(owner)) continue
      for (const { sentiment, keyword } of sentiment_kws)
        searchResultKeywordRepo.create({
          search_result_id: searchResultId,
          product_id: owner,
          sentiment_type: sentiment,
          keyword,
        })
    }

    searchResultRepo.update(searchResultId, {
      result_summary: result.summary,
      sentiment: sentimentOf(brandId),
      hit_keywords: result.keywords,
      hit_alias: computeHitAliases(answer.result_content ?? '', competitors, brandAliases),
    })
    // This must come before the day is rebuilt, which only counts answers with a completed analysis.
    jobRepo.markCompleted(job.id)
    indices.aggregate(searchResultId)
    // Rebuild the day last, because the answer may have been counted before.
    indices.recalculateDayIndices(brandId, indices.extractRecordDate(answer.completed_at), {
      isAggregated: true,
    })
  })()
}

/** Stores the sites that the service names and links the answer's references to them. */
function linkReferences(
  { contentChannelRepo, searchResultRefRepo }: AnalysisRepositories,
  searchResultId: string,
  { channels }: DeepAnalysisResult,
) {
  const channelIds = contentChannelRepo.batchUpsert(
    channels.map(({ domain, name, url, alias }) => ({
      domain,
      name: name || domain,
      url: url || null,
      alias: alias?.length ? JSON.stringify(alias) : null,
    })),
  )
  for (const reference of searchResultRefRepo.listBySearchResultId(searchResultId)) {
    const host = reference.content_channel_id ? undefined : hostOf(reference)
    const channelId = host && (channelIds.get(host) ?? contentChannelRepo.getByDomain(host)?.id)
    if (channelId) searchResultRefRepo.update(reference.id, { content_channel_id: channelId })
  }
}

const hostOf = ({ ref_url }: SearchResultRef) =>
  ref_url && URL.canParse(ref_url) ? new URL(ref_url).hostname : undefined
