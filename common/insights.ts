// What the queries on the daily indices answer. The dashboards and the brand's agent read these names.
// Rates, shares and weights are percentages with one decimal.

/** A span of time whose first and last business day count whole. */
export interface InsightWindow {
  brandId: string
  /** Unix seconds. */
  startTime: number
  endTime: number
  /** A platform's code, or "all". */
  platformCode: string
}

/** The questions of one type; of every type when it is absent. */
export interface QuestionFilter {
  /** 0 recommendation, 1 comparison, 2 evaluation. */
  questionType?: number
}

export interface PageNumbers {
  /** From 1. */
  pageNo: number
  pageSize: number
}

interface TrendPoint<Time> {
  date_time: Time
  rate: number
}
/** The day as "YYYY/MM/DD". */
export type DayPoint = TrendPoint<string>
/** The start of the day in Unix seconds. */
export type TimePoint = TrendPoint<number>

export interface BrandTrend {
  brand_or_product_name: string
  brand_or_product_id: string
  /** Their rate is the number of mentions. */
  brand_mentions: DayPoint[]
  brand_mention_rate: DayPoint[]
  top_mind_rate: DayPoint[]
  ai_recommend_rate: DayPoint[]
}

export interface BrandOverview {
  ai_conversation_count: number
  brand_mentions: number
  brand_mention_rate: number
  /** Of the mentions, those in the first place. */
  top_mind_rate: number
  /** Of the mentions, those among the first three. */
  ai_recommend_rate: number
  items: BrandTrend[]
}

export interface RankedBrand {
  name: string
  rate: number
  /** The brand itself, not a competitor. */
  tag: boolean
}

export interface CompetitorComparison {
  competitors: {
    /** Their rate is the number of mentions. */
    competitor_mentions: RankedBrand[]
    competitor_mention_rate: RankedBrand[]
    competitor_top_mind_rate: RankedBrand[]
    competitor_ai_recommend_rate: RankedBrand[]
  }
}

export interface MentionRecord {
  /** Unix seconds. */
  date_time: number
  question: string
  brand: string
  /** Joined with ", ". */
  keyword: string
  alias: string
  /** The platform's name. */
  model: string
  result_id: string
  question_type: number | null
  analysis_status: 'pending' | 'processing' | null
}

export interface MentionRecordPage {
  items: MentionRecord[]
  page_info: { total: number } & PageNumbers
}

export interface MentionAnswerDetail {
  /** ISO 8601. */
  date_time: string
  question: string
  /** Its name. */
  platform: string
  product_name: string
  /** Joined with ", ". */
  keywords: string
  alias: string
  ai_answer: string
  /** 0 when the answer doesn't rank the brand. */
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
  /** An article that the brand published. */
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
  /** 0 to 10. */
  emotional_score: number
  conversation_total_count: number
}

interface ShareTrend {
  /** Of the whole window. */
  rate: number
  items: TimePoint[]
}

export interface EmotionTrend {
  positive: ShareTrend
  negative: ShareTrend
  /** Only when all platforms were asked for. */
  platform_trends?: {
    /** Its code. */
    platform: string
    items: { date_time: number; positive_rate: number; negative_rate: number; emotional_score: number }[]
  }[]
}

export interface WeightedKeyword {
  /** One keyword. */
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
  /** Its code. */
  platform: string
  /** Distinct cited pages. */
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
  /** The answers that cite the most cited article. */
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
  /** Code of the platform that cites it. */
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
