// The result types of the queries on the daily indices. The dashboards and the brand agent rely on these field names.
// Rates, shares and weights are percentages with one decimal.

import type { BrandFigureField, BrandRanking } from './brand-figures'

/** A time range that includes the whole of its first and last business day. */
export interface InsightWindow {
  brandId: string
  /** Unix seconds. */
  startTime: number
  endTime: number
  /** A platform's code, or "all". */
  platformCode: string
}

/** Selects the questions of one type, or all questions when the type is absent. */
export interface QuestionFilter {
  /** 0 recommendation, 1 comparison, 2 evaluation. */
  questionType?: number
}

export interface PageNumbers {
  /** Page numbers start at 1. */
  pageNo: number
  pageSize: number
}

/** The analysed answers that the figures of a time range are computed from. */
export interface AnswerBasis {
  answers: number
  /** The number of answers that mention the brand. */
  mentions: number
  /** The business days of the first and the last answer, or null without any. */
  first_day: string | null
  last_day: string | null
}

interface AddedDay {
  /** Marks a day that only fills up a short series. Its values are 0, although nothing was asked. */
  no_answers?: true
}

interface TrendPoint<Time> extends AddedDay {
  date_time: Time
  rate: number
}
/** A point whose time is a day formatted as "YYYY/MM/DD". */
export type DayPoint = TrendPoint<string>
/** A point whose time is the start of a day in Unix seconds. */
export type TimePoint = TrendPoint<number>

/** A point's `rate` holds the figure's value, even where that is a count. */
export interface BrandTrend extends Record<BrandFigureField, DayPoint[]> {
  brand_or_product_name: string
  brand_or_product_id: string
}

export interface BrandOverview extends Record<BrandFigureField, number> {
  ai_conversation_count: number
  items: BrandTrend[]
}

export interface RankedBrand {
  name: string
  /** Null for a competitor that was added after all of these answers had been analysed. */
  rate: number | null
  /** True for the brand itself, false for a competitor. */
  tag: boolean
}

export interface CompetitorComparison {
  /** An entry's `rate` holds the figure's value, even where that is a count. */
  competitors: Record<BrandRanking, RankedBrand[]>
}

export interface MentionRecord {
  /** Unix seconds. */
  date_time: number
  question: string
  brand: string
  /** The keywords, joined with ", ". */
  keyword: string
  alias: string
  /** The platform's name. */
  model: string
  result_id: string
  question_type: number | null
  analysis_status: AnalysisStatus | null
}

/** Why an answer is not in the figures yet, or that a counted one is being analysed again. */
export type AnalysisStatus = 'pending' | 'processing' | 'failed'

export interface MentionRecordPage {
  items: MentionRecord[]
  page_info: { total: number } & PageNumbers
}

export interface MentionAnswerDetail {
  /** ISO 8601. */
  date_time: string
  question: string
  /** The platform's name. */
  platform: string
  product_name: string
  /** The keywords, joined with ", ". */
  keywords: string
  alias: string
  ai_answer: string
  /** The brand's rank, or 0 when the answer does not rank it. */
  rank: number
  ref_count: number
  question_type: number | null
}

/** A page that an answer cites. */
export interface RelatedArticle {
  title: string
  summary: string
  ref_url: string
  source: string
  keywords: string[]
  /** Unix seconds. */
  date_time: number
  published_at: string | null
  /** True for an article that the brand published. */
  is_match: boolean
}

interface ItemCount {
  page_no: number
  page_size: number
  total_item_count: number
}

export interface RelatedArticlePage {
  items: RelatedArticle[]
  page_info: ItemCount
}

/** The outcome of analysing a stored answer once more. */
export interface Reanalysis {
  success: true
  resultId: string
  isMentioned: boolean
  rank: number | null
  /** 0 negative, 1 neutral, 2 positive. */
  sentiment: number
}

interface EmotionShares {
  positive: number
  neutral: number
  negative: number
}

export interface EmotionOverview extends EmotionShares {
  /** Ranges from 0 (all negative) to 10 (all positive). */
  emotional_score: number
  conversation_total_count: number
}

interface ShareTrend {
  /** The rate over the whole time range. */
  rate: number
  items: TimePoint[]
}

export interface EmotionTrend {
  positive: ShareTrend
  negative: ShareTrend
  /** Present only when all platforms were requested. */
  platform_trends?: {
    /** The platform's code. */
    platform: string
    items: (AddedDay & {
      date_time: number
      positive_rate: number
      negative_rate: number
      emotional_score: number
    })[]
  }[]
}

export interface WeightedKeyword {
  /** A single keyword, despite the field's name. */
  keywords: string
  weight: number
}

export interface KeywordCloud {
  positive_keywords: WeightedKeyword[]
  negative_keywords: WeightedKeyword[]
}

export interface PlatformEmotions {
  items: ({ platform: string } & EmotionShares)[]
}

export interface CompetitorEmotions {
  items: ({ name: string; tag: boolean } & EmotionShares)[]
}

/** 0 negative, 1 neutral, 2 positive, 3 any. */
export type EmotionCategory = 0 | 1 | 2 | 3

export interface EmotionAnswer {
  id: string
  title: string
  url: ''
  /** Unix seconds. */
  date_time: number
  question: string
  summary: string
  /** The platform's code. */
  platform: string
  /** The number of distinct cited pages. */
  quote_articles: number
  positive_keywords: string[]
  negative_keywords: string[]
}

export interface EmotionAnswerPage {
  item: EmotionAnswer[]
  page_info: ItemCount
}

export interface EmotionAnswerDetail
  extends Pick<
    EmotionAnswer,
    'question' | 'date_time' | 'platform' | 'quote_articles' | 'positive_keywords' | 'negative_keywords'
  > {
  emotion: number | null
  ai_answer: string
  product_name: string
}

export interface SourceOverview {
  ref_website_count: number
  ref_article_count: number
  /** The number of answers that cite the most cited article. */
  max_ref_article_count: number
  conversation_total_count: number
  content_channel_id_count: number
}

export interface SourceDistribution {
  /** `keyword` is a content channel's name. */
  items: { keyword: string; weight: number }[]
}

export interface WebsiteRank {
  items: { channel_name: string; channel_id: string; reference_count: number; citation_count: number }[]
  page_info: { total: number } & PageNumbers
}

export interface CitedArticle {
  article_title: string
  /** The code of the platform that cites the article. */
  channel: string
  article_url: string
  article_content: string
  reference_count: number
  citation_count: number
  /** Unix seconds. */
  date_time: number
  is_match: boolean
}

export interface WebsiteDetail {
  website_name: string
  items: CitedArticle[]
  page_info: { total: number } & PageNumbers
}

export interface AnalysisQueue {
  /** The number of answers that still await their analysis, by brand id. Brands without any are left out. */
  waiting: Partial<Record<string, number>>
  /** Why no answer can be analysed at present, such as a key without credit. */
  obstacle: string | null
  /** Those of the answers that the model's server refuses, by brand id. They are tried again ever more rarely. */
  refused: Partial<Record<string, { count: number; reason: string }>>
  /** How long the rest will take for all brands, or null while that is not known. */
  minutesLeft: number | null
}
