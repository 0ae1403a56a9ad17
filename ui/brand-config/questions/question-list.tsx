/*
 * Lists the questions of one product or of the brand, with the inline editor in place of the
 * question being edited. The shared `matrix` holds the questions and the open editor, and a list
 * shows that editor only if the product ids match. Rows have no click handlers: their buttons
 * carry an action name and a question id, and the click bubbles up to the list, which looks up the
 * question and calls the matrix.
 */
import { Pencil, Plus, Trash2 } from 'lucide-react'
import { type MouseEvent, memo } from 'react'
import { useInterruptedForm } from '../../kept-edits'
import { Badge } from '../../kit/badge'
import { Button, buttonVariants } from '../../kit/button'
import { cn } from '../../kit/cn'
import { text } from '../../texts'
import { QuestionInlineEditor } from './question-inline-editor'
import { questionTypeLabel } from './question-types'
import { questionKey } from './sync-items'
import type { QuestionMatrix } from './use-question-matrix'

const t = text('workspace')

/** A list with this many questions scrolls. */
const SCROLL_THRESHOLD = 10

/** The questions of a product, or without one those about the brand as a whole. */
export function QuestionList({
  matrix,
  productId,
  isConfigured,
}: {
  matrix: QuestionMatrix
  productId?: string
  isConfigured: boolean
}) {
  const questions = matrix.questionsOf(productId)
  // The targets stay undefined until the questions are loaded, so that a list still loading is not
  // taken for an empty one. The first target has no question and stands for a new one, whose
  // reopened editor goes to the top.
  useInterruptedForm(
    matrix.isLoaded
      ? [{ productId, index: 0 }, ...questions.map((question, index) => ({ productId, index, question }))]
      : undefined,
    target => questionKey(matrix.brandId, target),
    matrix.reopen,
  )
  // At brand level both ids are undefined and therefore match. If no editor is open, the result is
  // undefined all the same.
  const editor = matrix.editor?.productId === productId ? matrix.editor : undefined

  // One handler for all rows keeps their props stable, so that hundreds of them are not rendered again.
  function onRowClick(event: MouseEvent) {
    // A click often lands on the icon inside the button, hence `closest`. Clicks on a question's
    // text or inside the editor find no such button and are ignored.
    const button = (event.target as Element).closest<HTMLButtonElement>('button[data-question]')
    // Gives -1 without a button, and also for an id that is no longer in the list.
    const index = questions.findIndex(question => question.id === button?.dataset.question)
    if (!button || index < 0) return
    const row = { question: questions[index], index }
    if (button.name === 'edit') matrix.edit(row, button)
    else matrix.askToDelete(row)
  }

  // The row of the edited question is hidden instead of left out, so its buttons stay mounted
  // while the editor is open. A new question has no id to match, so no row is hidden.
  const rows = questions.map(question => (
    <QuestionRow
      key={question.id}
      id={question.id}
      content={question.question_content}
      type={question.question_type}
      compact={!!productId}
      hidden={question.id === editor?.question?.id}
      isConfigured={isConfigured}
    />
  ))
  if (editor) {
    // An edited question is looked up again, so its editor moves along when the list changes. With
    // a, b and c stored and b being edited, the position is 1 and the rows become a, editor,
    // hidden b, c. A new question, or one that is gone, gives -1 and falls back to the index kept
    // in the editor.
    const position = questions.findIndex(question => question.id === editor.question?.id)
    rows.splice(
      position < 0 ? editor.index : position,
      0,
      <QuestionInlineEditor
        key={editor.key}
        brandId={matrix.brandId}
        productId={productId}
        question={editor.question}
        siblings={questions}
        onSave={values => matrix.save(editor, values)}
        onCancel={() => matrix.cancel(editor)}
      />,
    )
  }

  // `rows` includes the editor, so adding the first question replaces the note about an empty
  // list. The heading and the scroll threshold count only stored questions.
  return (
    <div className="border-t border-border pb-1">
      <div className="flex h-10 items-center justify-between">
        <h5 className="text-body-sm font-semibold">
          {t('bc.questionMatrixCount', { count: questions.length })}
        </h5>
        {!isConfigured && (
          <Button
            variant="ghost"
            size="xs"
            className="-mr-2"
            onClick={event => matrix.add(productId, event.currentTarget)}
          >
            <Plus />
            {t('qm.addQuestion')}
          </Button>
        )}
      </div>
      {rows.length === 0 ? (
        <p className="border-t border-border py-2 text-body-sm text-muted-foreground">
          {t('qm.noQuestions')}
        </p>
      ) : (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the clicks come from buttons, which also handle the keyboard
        <ul
          onClick={onRowClick}
          className={cn('-mx-2 px-2', questions.length >= SCROLL_THRESHOLD && 'max-h-60 overflow-y-auto')}
        >
          {rows}
        </ul>
      )}
    </div>
  )
}

// Plain buttons with native tooltips are much cheaper to mount by the hundred than `IconButton`.
const rowButton = buttonVariants({
  variant: 'ghost',
  size: 'icon-sm',
  className: 'size-7 -outline-offset-2!',
})
/**
 * `onRowClick` tells the actions apart by `name` and treats every name but `edit` as a deletion,
 * so a further action needs its own branch there.
 */
const ROW_ACTIONS = [
  { name: 'edit', label: t('qm.editQuestion'), icon: <Pencil /> },
  { name: 'delete', label: t('qm.deleteQuestion'), icon: <Trash2 /> },
]

/** Takes single values instead of the record, because every save gives all records a new update time. */
const QuestionRow = memo(function QuestionRow({
  id,
  content,
  type,
  compact,
  hidden,
  isConfigured,
}: {
  /**
   * Ends up in `data-question`, where `onRowClick` reads it.
   */
  id: string
  content: string
  type: number
  compact: boolean
  hidden: boolean
  isConfigured: boolean
}) {
  // `content-visibility` lets the browser skip rows outside the visible part. Their fixed height
  // keeps the scroll length right while they are skipped.
  return (
    <li
      hidden={hidden}
      className={cn(
        'flex items-center gap-1 border-t border-border [content-visibility:auto]',
        compact ? 'h-8.5 text-body-sm' : 'h-9 text-body',
      )}
    >
      <Badge>{questionTypeLabel(type)}</Badge>
      <span title={content} className="ml-1.5 min-w-0 flex-1 truncate">
        {content}
      </span>
      {!isConfigured &&
        ROW_ACTIONS.map(({ name, label, icon }) => (
          <button
            key={name}
            type="button"
            name={name}
            data-question={id}
            aria-label={label}
            title={label}
            className={rowButton}
          >
            {icon}
          </button>
        ))}
    </li>
  )
})
