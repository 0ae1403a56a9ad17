import { z } from 'zod'

export const sentimentKeywordSchema = z.object({
  /** 1 positive, 2 negative. */
  sentiment: z.number(),
  keyword: z.string(),
})

export const productSentimentSchema = z.object({
  /** The id of one of the candidates in the request. */
  product_id: z.string(),
  /** 0 negative, 1 neutral, 2 positive. */
  sentiment: z.number(),
  sentiment_kws: z.array(sentimentKeywordSchema),
})

export const analysisChannelSchema = z.object({
  /** Host name of a cited site. */
  domain: z.string(),
  name: z.string(),
  url: z.string().optional(),
  alias: z.array(z.string()).optional(),
})

export const analysisProductSchema = z.object({
  /** Null for a product that is not one of the candidates. */
  id: z.string().nullable(),
  name: z.string(),
  /** Ranks start at 1, the first place in the answer. */
  rank: z.number(),
  is_recommended: z.boolean().optional(),
})

/**
 * The local service's error code for a running job that waits for the same thing as all others, such as credit. Without
 * it, a running job with an error message has trouble of its own.
 */
export const ANALYSIS_STOPPED = 'ANALYSIS_STOPPED'

/** The service's analysis of one stored answer. */
export const deepAnalysisResultSchema = z.object({
  summary: z.string(),
  keywords: z.array(z.string()),
  sentiments: z.array(productSentimentSchema),
  channels: z.array(analysisChannelSchema),
  products: z.array(analysisProductSchema),
  geo_search_result_id: z.string().nullish(),
})

export type DeepAnalysisResult = z.infer<typeof deepAnalysisResultSchema>
export type AnalysisProduct = z.infer<typeof analysisProductSchema>
export type SentimentKeyword = z.infer<typeof sentimentKeywordSchema>
export type AnalysisChannel = z.infer<typeof analysisChannelSchema>
