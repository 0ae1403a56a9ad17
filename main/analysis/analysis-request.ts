import { randomUUID } from 'node:crypto'
import type { AnalysisJob } from '../db/analysis-job-repo'
import type { JobSubmission } from './deep-analysis-api'
import type { AnalysisRepositories } from './repositories'

interface Candidate {
  id: string
  name: string
  aliases: string[]
}

export interface AnalysisRequest {
  content: string
  /** The subjects to look for in the answer: the brand itself, followed by its competitors. */
  products: Candidate[]
  keywords: string[]
  /** The URLs that the answer cites. */
  sources: string[]
}

/** Additional context about an answer that is sent to the service with its text. */
export interface GeoContext {
  user_id: string
  brand_id: string
  search_result_id: string
  platform_code: string
  question_type: number | null
  question_id: string | null
  started_at: string
  product_id: string | null
  main_products: Candidate[]
  competitors: (Candidate & { brand_id: string; competitor_brand_id: string | null })[]
  brand_name: string
  brand_keywords: string[]
  brand_aliases: string[]
  brand_industry: string | null
  question: string | null
  /** The titles of the cited pages, by URL. */
  source_titles: Record<string, string>
}

type Repositories = Pick<
  AnalysisRepositories,
  'searchResultRepo' | 'searchResultRefRepo' | 'brandRepo' | 'productRepo' | 'competitorRepo'
>

/** The service rejects a request without keywords. */
const ANY_PRODUCT = ['产品']

/** Builds the submission for a job. If the service already knows the key, it returns the earlier analysis. */
export const buildSubmission = (
  { search_result_id, origin_run_id }: AnalysisJob,
  idempotency_key: string,
  userId: string | null,
  repositories: Repositories,
): JobSubmission => ({
  idempotency_key,
  request: buildAnalysisRequest(search_result_id, repositories),
  geo_context: buildGeoContext(search_result_id, userId, repositories),
  usage_run_id: origin_run_id ?? randomUUID(),
  usage_source: 'search_result_analysis',
})

function buildAnalysisRequest(searchResultId: string, repositories: Repositories): AnalysisRequest {
  const answer = repositories.searchResultRepo.get(searchResultId)
  const brand = repositories.brandRepo.get(answer.brand_id)
  const competitors = repositories.competitorRepo.listByBrandId(answer.brand_id)
  const references = repositories.searchResultRefRepo.listBySearchResultId(searchResultId)
  return {
    content: answer.result_content ?? '',
    products: [brand, ...competitors].map(candidate),
    keywords: brand.keywords.length ? brand.keywords : ANY_PRODUCT,
    sources: references.flatMap(({ ref_url }) => ref_url || []),
  }
}

function buildGeoContext(
  searchResultId: string,
  userId: string | null,
  repositories: Repositories,
): GeoContext | null {
  if (!userId) return null
  const answer = repositories.searchResultRepo.get(searchResultId)
  const { brand_id, platform_code, question_type, question_id, product_id, question } = answer
  const brand = repositories.brandRepo.get(brand_id)
  // References are listed newest first, so the older of two titles for the same URL wins.
  const titles = repositories.searchResultRefRepo
    .listBySearchResultId(searchResultId)
    .flatMap(({ ref_url, ref_title }) => (ref_url && ref_title ? [[ref_url, ref_title]] : []))
  return {
    user_id: userId,
    brand_id,
    search_result_id: searchResultId,
    platform_code,
    question_type,
    question_id,
    started_at: answer.started_at ?? '',
    product_id,
    main_products: repositories.productRepo.listByBrandId(brand_id).map(candidate),
    competitors: repositories.competitorRepo.listByBrandId(brand_id).map(competitor => ({
      ...candidate(competitor),
      brand_id: competitor.brand_id,
      competitor_brand_id: competitor.competitor_brand_id,
    })),
    brand_name: brand.name,
    brand_keywords: brand.keywords,
    brand_aliases: brand.aliases,
    brand_industry: brand.industry?.trim() || null,
    question,
    source_titles: Object.fromEntries(titles),
  }
}

const candidate = ({ id, name, aliases }: Candidate): Candidate => ({ id, name, aliases })
