import type { GroupedQuestions, Question, QuestionItem } from '../../../common/schemas/questions'
import { changedFields } from '../records'

const ENTERED_BY_USER = 0

export type QuestionValues = Pick<Question, 'question_content' | 'question_type'>

/** What an editor works on. */
export interface QuestionTarget {
  /** Missing at brand level. */
  productId?: string
  /** The question as it was when the editor opened; missing for a new one. */
  question?: Question
}

/** Keeps the agent's descriptive fields, because a sync clears those that an item leaves out. */
const toSyncItem = ({ brand_id: _brandId, updated_at: _updatedAt, ...item }: Question): QuestionItem => item

/** Returns all stored questions with the one change applied. An edited question that is gone becomes a new one. */
export function buildSyncItems(
  stored: GroupedQuestions,
  { productId, question: opened }: QuestionTarget,
  edited: QuestionValues,
): QuestionItem[] {
  const items = [...stored.brandQuestions, ...stored.productQuestions.flatMap(group => group.questions)].map(
    toSyncItem,
  )
  const position = items.findIndex(item => item.id === opened?.id)
  if (!opened || position < 0)
    return [...items, { ...edited, product_id: productId ?? null, source_type: ENTERED_BY_USER }]

  const changes = changedFields<QuestionValues>({ opened, edited })
  return items.with(position, {
    ...items[position],
    ...changes,
    ...(changes.question_content && { source_type: ENTERED_BY_USER }),
  })
}
