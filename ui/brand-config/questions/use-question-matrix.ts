import { useEffect } from 'react'
import type { Question } from '../../../common/schemas/questions'
import { tracker } from '../../usage/tracker'
import { actionType, describeFailure, trackSave } from '../usage'
import { useOpening } from '../use-opening'
import type { QuestionTarget, QuestionValues } from './sync-items'
import { useEntityQuestions } from './use-entity-questions'

interface Editing extends QuestionTarget {
  /** Where the editor stands if the list does not hold its question. */
  index: number
  /** The button that opened the editor. It gets the focus back. */
  opener: HTMLElement
}

/** A question's row at the moment one of its buttons was pressed. */
interface PressedRow {
  question: Question
  index: number
}

const relationType = (productId?: string | null) => (productId ? 'product' : 'brand')

/** The questions of all lists on the page, with the one editor and the one delete confirmation that they share. */
export function useQuestionMatrix(brandId: string) {
  const { isLoaded, questionsOf, saveQuestion, deleteQuestion } = useEntityQuestions(brandId)
  const editor = useOpening<Editing>()
  const deletion = useOpening<PressedRow>()

  const { open: isEditing, subject: editing } = editor
  useEffect(() => {
    if (isEditing || !editing) return
    // Chromium crashes if the row gets the focus before its first frame and its text is then pressed.
    const frame = requestAnimationFrame(() => {
      if (document.activeElement === document.body) editing.opener.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  }, [isEditing, editing])

  const describeQuestion = ({ id, product_id }: Question) => ({
    brand_id: brandId,
    question_id: id,
    relation_type: relationType(product_id),
    product_id: product_id ?? undefined,
  })
  const describeRow = ({ question, index }: PressedRow) => ({
    ...describeQuestion(question),
    question_index: index,
  })
  const describeAction = ({ question }: QuestionTarget) => ({
    brand_id: brandId,
    action_type: actionType(question?.id),
    question_id: question?.id,
  })

  function openEditor(target: Editing) {
    tracker.track('workspace_brand_config_click', {
      ...describeAction(target),
      target: 'question',
      product_id: target.productId,
    })
    editor.show(target)
  }

  return {
    brandId,
    isLoaded,
    questionsOf,
    editor: isEditing && editing ? { ...editing, key: editor.key } : undefined,

    /** Shows the editor again that went away with the user's text. */
    reopen: (target: Omit<Editing, 'opener'>) => editor.show({ ...target, opener: document.body }),

    add: (productId: string | undefined, opener: HTMLElement) => openEditor({ productId, index: 0, opener }),

    edit(row: PressedRow, opener: HTMLElement) {
      tracker.track('workspace_qm_edit_click', describeRow(row))
      openEditor({ ...row, productId: row.question.product_id ?? undefined, opener })
    },

    async save(target: QuestionTarget, values: QuestionValues) {
      const properties = {
        ...describeAction(target),
        question_type: values.question_type,
        relation_type: relationType(target.productId),
        content_length: values.question_content.length,
      }
      await trackSave('workspace_question_save_result', properties, saveQuestion(target, values))
      editor.close()
    },

    cancel(target: QuestionTarget) {
      tracker.track('workspace_brand_config_cancel', { ...describeAction(target), target: 'question' })
      editor.close()
    },

    askToDelete(row: PressedRow) {
      tracker.track('workspace_qm_delete_click', describeRow(row))
      deletion.show(row)
    },

    confirmation: {
      open: deletion.open,
      /** Stays open after a failure, so that the user can try again. */
      async onConfirm() {
        if (!deletion.subject) return
        const { question } = deletion.subject
        try {
          await deleteQuestion(question.id)
          tracker.track('workspace_question_delete', describeQuestion(question))
          deletion.close()
        } catch (error) {
          tracker.track('workspace_qm_delete_failure', {
            ...describeQuestion(question),
            ...describeFailure(error),
          })
        }
      },
      onCancel() {
        if (deletion.subject) tracker.track('workspace_qm_delete_cancel', describeRow(deletion.subject))
        deletion.close()
      },
    },
  }
}

export type QuestionMatrix = ReturnType<typeof useQuestionMatrix>
