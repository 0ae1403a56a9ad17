import { z } from 'zod'
import type { FieldsOf } from './forms'

const sentiment = z.int().min(0).max(2)
const questionType = z.int().min(0).max(2)
const searchResultId = z.string().min(1, '搜索结果ID不能为空')

export const searchResultCreateSchema = z.object({
  brand_id: z.string().min(1, '品牌ID不能为空'),
  product_id: z.string().optional(),
  question_id: z.string().optional(),
  question: z.string().optional(),
  platform_code: z.string().min(1, '平台代码不能为空'),
  result_content: z.string().optional(),
  result_summary: z.string().optional(),
  hit_keywords: z.array(z.string()).optional(),
  hit_alias: z.array(z.string()).optional(),
  sentiment: sentiment.optional(),
  status: z.string().optional(),
  question_type: questionType.optional(),
  started_at: z.string().optional(),
  completed_at: z
    .string()
    .min(1)
    .default(() => new Date().toISOString()),
} satisfies FieldsOf<SearchResult>)

export const searchResultProdCreateSchema = z.object({
  search_result_id: searchResultId,
  product_id: z.string().optional(),
  product_name: z.string().optional(),
  rank: z.int().min(1).optional(),
  sentiment: sentiment.optional(),
  competitor_brand_id: z.string().optional(),
} satisfies FieldsOf<SearchResultProd>)

export const searchResultRefCreateSchema = z.object({
  search_result_id: searchResultId,
  ref_url: z.string().optional(),
  url_hash: z.string().optional(),
  canonical_url_hash: z.string().optional(),
  content_id: z.string().optional(),
  normalized_title: z.string().optional(),
  root_domain: z.string().optional(),
  ref_summary: z.string().optional(),
  ref_title: z.string().optional(),
} satisfies FieldsOf<SearchResultRef, 'ref_published_at' | 'content_channel_id'>)

export const searchResultKeywordCreateSchema = z.object({
  search_result_id: searchResultId,
  sentiment_type: z.int().min(1).max(2),
  product_id: z.string().optional(),
  keyword: z.string().min(1, '关键词不能为空'),
} satisfies FieldsOf<SearchResultKeyword>)

interface StoredTimes {
  created_at: string
  updated_at: string
}

/** One answer of one AI platform to one question. */
export interface SearchResult extends StoredTimes {
  id: string
  brand_id: string
  product_id: string | null
  question_id: string | null
  question: string | null
  platform_code: string
  result_content: string | null
  result_summary: string | null
  hit_keywords: string[]
  hit_alias: string[]
  /** The answer's sentiment toward the brand: 0 negative, 1 neutral, 2 positive. */
  sentiment: number | null
  status: string
  /** 0 recommendation, 1 comparison, 2 evaluation. */
  question_type: number | null
  started_at: string | null
  completed_at: string
}

/** What an answer says about the brand (`product_id` is the brand's id) or about one of its competitors. */
export interface SearchResultProd extends StoredTimes {
  id: string
  search_result_id: string
  product_id: string | null
  product_name: string | null
  rank: number | null
  sentiment: number | null
  competitor_brand_id: string | null
}

/** A page that an answer cites. */
export interface SearchResultRef extends StoredTimes {
  id: string
  search_result_id: string
  ref_url: string | null
  url_hash: string | null
  canonical_url_hash: string | null
  content_id: string | null
  normalized_title: string | null
  root_domain: string | null
  ref_summary: string | null
  ref_title: string | null
  ref_published_at: string | null
  content_channel_id: string | null
}

export interface SearchResultKeyword extends StoredTimes {
  id: string
  search_result_id: string
  /** 1 positive, 2 negative. */
  sentiment_type: number
  product_id: string | null
  keyword: string
}
