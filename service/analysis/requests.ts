import { z } from 'zod'

/** One stored answer as the application sends it. Fields that the analysis doesn't need are dropped. */
const analysisRequestSchema = z.object({
  content: z.string(),
  /** The brand itself first, then its competitors. */
  products: z.array(z.object({ id: z.string(), name: z.string(), aliases: z.array(z.string()) })),
  keywords: z.array(z.string()),
  sources: z.array(z.string()),
})

export const jobRequestSchema = z.object({
  idempotency_key: z.string().min(1),
  request: analysisRequestSchema,
  geo_context: z
    .object({
      search_result_id: z.string().nullish(),
      question: z.string().nullish(),
      /** The brand's own products. */
      main_products: z.array(z.object({ name: z.string(), aliases: z.array(z.string()) })).default([]),
      source_titles: z.record(z.string(), z.string()).default({}),
    })
    .nullish(),
})
export type JobRequest = z.infer<typeof jobRequestSchema>
