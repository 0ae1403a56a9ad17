/*
 * Defines the question types as stored numbers, with the options and labels for showing them.
 */
import { text } from '../../texts'

const t = text('workspace')

export const QuestionType = { RECOMMEND: 0, COMPARE: 1, EVALUATION: 2 } as const

export const QUESTION_TYPE_OPTIONS: { value: number; label: string }[] = [
  { value: QuestionType.RECOMMEND, label: t('qm.typeShort.recommend') },
  { value: QuestionType.COMPARE, label: t('qm.typeShort.compare') },
  { value: QuestionType.EVALUATION, label: t('qm.typeShort.evaluation') },
]

/**
 * A number without an option gets the evaluation label: 7, for instance, reads like 2.
 */
export const questionTypeLabel = (type: number) =>
  QUESTION_TYPE_OPTIONS.find(option => option.value === type)?.label ?? t('qm.typeShort.evaluation')
