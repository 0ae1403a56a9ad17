import type { GroupedQuestions, Question, QuestionItem } from '../../../common/schemas/questions'
import { formKey } from '../../kept-edits'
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

export const questionKey = (brandId: string, { productId, question }: QuestionTarget) =>
  question
    ? formKey(brandId, 'question', question.id)
    : formKey(brandId, 'new_question', productId ?? 'brand')

/** Keeps the agent's descriptive fields, because a sync clears those that an item leaves out. */
const toSyncItem = ({ brand_id: _brandId, updated_at: _updatedAt, ...item }: Question): QuestionItem => item

/** Returns the one item to sync. An edited question that is gone becomes a new one. */
export function buildSyncItem(
  { brandQuestions, productQuestions }: GroupedQuestions,
  { productId, question: opened }: QuestionTarget,
  edited: QuestionValues,
): QuestionItem {
  const questions = [...brandQuestions, ...productQuestions.flatMap(group => group.questions)]
  const stored = opened && questions.find(({ id }) => id === opened.id)
  if (!stored) return { ...edited, product_id: productId ?? null, source_type: ENTERED_BY_USER }

  const changes = changedFields<QuestionValues>({ opened, edited })
  return {
    ...toSyncItem(stored),
    ...changes,
    ...(changes.question_content && { source_type: ENTERED_BY_USER }),
  }
}
