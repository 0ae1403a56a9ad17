import { z } from 'zod'
import type { FieldsOf, StoredRecord } from './forms'

const difficultyLevel = z.enum(['S', 'A', 'B', 'C', 'D'])

export const questionSyncItemSchema = z.object({
  /** The id of the existing question that this item replaces. */
  id: z.string().optional(),
  product_id: z.string().nullish(),
  question_content: z.string().min(1).max(500),
  source_type: z.int().min(0).max(1).default(0),
  question_type: z.int().min(0).max(2).default(0),
  difficulty_level: difficultyLevel.nullish(),
  micro_type: z.string().nullish(),
  sub_scenario: z.string().nullish(),
  search_intent: z.string().nullish(),
  core_advantage: z.string().nullish(),
  created_at: z.string().optional(),
} satisfies FieldsOf<Question, 'brand_id'>)

/** A question as the window or the agent saves it. */
export type QuestionItem = z.input<typeof questionSyncItemSchema>

export const questionSyncSchema = z.object({
  brand_id: z.string().min(1),
  items: z.array(questionSyncItemSchema),
})

/** A question that customers ask the AI platforms about a brand or one of its products. */
export interface Question extends StoredRecord {
  brand_id: string
  /** Null for a question about the brand as a whole. */
  product_id: string | null
  question_content: string
  /** 1 when the agent wrote the question and nobody edited it. */
  source_type: number
  /** 0 recommendation, 1 comparison, 2 evaluation. */
  question_type: number
  difficulty_level: z.infer<typeof difficultyLevel> | null
  micro_type: string | null
  sub_scenario: string | null
  search_intent: string | null
  core_advantage: string | null
}

export interface GroupedQuestions {
  brandQuestions: Question[]
  productQuestions: { productId: string; questions: Question[] }[]
}
