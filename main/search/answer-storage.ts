import type { Database } from 'better-sqlite3'
import { sliceText } from '../../common/slice-text'
import { computeUrlHash } from '../../common/url-hash'
import { log } from '../base/log'
import { AnalysisJobRepo } from '../db/analysis-job-repo'
import { GeoQuestionsRepo } from '../db/geo-questions-repo'
import { SearchResultRefRepo } from '../db/search-result-ref-repo'
import { SearchResultRepo } from '../db/search-result-repo'

const SUMMARY_LENGTH = 500

interface AnswerToStore {
  /** The search's output: "answer" and, if there are any, "sources". */
  data: Record<string, unknown>
  brandId: string
  platformCode: string
  query: string
  questionId: string
  /** The agent run that asked for the search. */
  originRunId?: string
}

interface Reference {
  link: string
  title?: string
  snippet?: string
  published_at?: string
}

/** Stores the answers of the platforms. */
export class AnswerStorage {
  constructor(private readonly db: Database) {}

  /** Returns undefined once the question has been deleted, alone or with its product or brand. */
  findQuestion(id: string) {
    return new GeoQuestionsRepo(this.db).find(id)
  }

  /**
   * Stores an answer with its references and queues its analysis, in one transaction. Returns the new id, or
   * undefined if there is no answer or its question no longer exists.
   */
  persistSearchResult(search: AnswerToStore): string | undefined {
    return this.db.transaction(() => this.#persist(search))()
  }

  #persist({ data, brandId, platformCode, query, questionId, originRunId }: AnswerToStore) {
    const answer = extractStringFromData(data, 'answer')
    if (!answer) return void log.warn('[persistSearchResult] 未提取到答案，跳过搜索结果持久化')
    const question = this.findQuestion(questionId)
    if (!question) return void log.warn('[persistSearchResult] 问题已删除，跳过搜索结果持久化:', questionId)

    const { id } = new SearchResultRepo(this.db).create({
      brand_id: brandId,
      // It may have got another product since it was asked.
      product_id: question.product_id,
      question_id: questionId,
      question: query,
      question_type: question.question_type,
      platform_code: platformCode,
      result_content: answer,
      result_summary: sliceText(answer, 0, SUMMARY_LENGTH),
      // The analysis sets the real value later.
      sentiment: 0,
    })
    const references = extractReferencesFromData(data, 'sources') ?? []
    this.#createReferences(id, references)
    new AnalysisJobRepo(this.db).createIfAbsent({
      search_result_id: id,
      brand_id: brandId,
      origin_run_id: originRunId,
    })
    log.info('[persistSearchResult] 搜索结果已持久化:', id, platformCode, references.length)
    return id
  }

  #createReferences(searchResultId: string, references: readonly Reference[]) {
    const repo = new SearchResultRefRepo(this.db)
    for (const { link, title, snippet, published_at } of references)
      repo.create({
        search_result_id: searchResultId,
        ref_url: link,
        url_hash: link ? computeUrlHash(link) : null,
        ref_title: title,
        ref_summary: snippet,
        ref_published_at: published_at,
      })
  }
}

export function extractStringFromData(data: Record<string, unknown>, key: string): string | undefined {
  const value = data[key]
  return typeof value === 'string' ? value : undefined
}

/** Returns the cited pages, or nothing if any item is not a valid reference. */
function extractReferencesFromData(data: Record<string, unknown>, key: string): Reference[] | undefined {
  const items = data[key]
  if (!Array.isArray(items) || !items.every(isReference)) return undefined
  return items.map(item => ({
    link: extractStringFromData(item, 'link') ?? extractStringFromData(item, 'url') ?? '',
    title: extractStringFromData(item, 'title'),
    snippet: extractStringFromData(item, 'snippet'),
    published_at: extractStringFromData(item, 'published_at'),
  }))
}

const isReference = (item: unknown): item is Record<string, unknown> =>
  typeof item === 'object' && item !== null && ('link' in item || 'url' in item)
