import { X } from 'lucide-react'
import { type FocusEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import type { Question } from '../../../common/schemas/questions'
import { useKeptEdits } from '../../kept-edits'
import { afterPress } from '../../kit/after-press'
import { Input } from '../../kit/field'
import { hasLeft } from '../../kit/has-left'
import { IconButton } from '../../kit/icon-button'
import { Select } from '../../kit/select'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { MAX_LENGTH } from '../limits'
import { QUESTION_TYPE_OPTIONS, QuestionType } from './question-types'
import { type QuestionValues, questionKey } from './sync-items'

const t = text('workspace')

const PROBLEMS: Partial<Record<string, string>> = {
  failed: '问题内容保存失败，请稍后重试',
  duplicate: '已有相同的问题，请换一种问法',
  outdated: '这个问题后来有了改动。按 Enter 保存您的内容，按 Esc 保留改动',
}

/** Edits one question in its row. Enter and leaving the row save; Escape cancels. Otherwise the text is kept. */
export function QuestionInlineEditor({
  brandId,
  productId,
  question,
  siblings,
  onSave,
  onCancel,
}: {
  brandId: string
  productId?: string
  /** Missing for a new question. */
  question?: Question
  /** The questions of the same list, whose texts must be distinct. */
  siblings: Question[]
  /** Closes the editor on success and rejects on failure. */
  onSave(values: QuestionValues): Promise<void>
  onCancel(): void
}) {
  const [opened] = useState({
    content: question?.question_content ?? '',
    type: question?.question_type ?? QuestionType.RECOMMEND,
  })
  const { values, edit, endEdits, isOutdated } = useKeptEdits(
    questionKey(brandId, { productId, question }),
    opened,
  )
  const { content, type } = values
  const [status, setStatus] = useState<'editing' | 'saving' | 'failed' | 'duplicate' | 'outdated'>(
    isOutdated ? 'outdated' : 'editing',
  )
  const problem = PROBLEMS[status]
  const input = useRef<HTMLInputElement>(null)
  const isChoosingType = useRef(false)

  useEffect(() => {
    // Disabling the field for a save drops the focus. A failure takes it back unless the user has moved on.
    if (
      status === 'editing' ||
      status === 'outdated' ||
      (status === 'failed' && document.activeElement === document.body)
    )
      input.current?.focus()
  }, [status])

  function save() {
    if (status === 'saving') return
    const trimmed = content.trim()
    if (!trimmed || trimmed.length > MAX_LENGTH.QUESTION_CONTENT)
      return tracker.track('workspace_qm_validation_error', {
        brand_id: brandId,
        error_type: trimmed ? 'too_long' : 'empty',
        content_length: trimmed.length,
      })
    if (siblings.some(other => other.id !== question?.id && other.question_content === trimmed))
      return setStatus('duplicate')
    setStatus('saving')
    onSave({ question_content: trimmed, question_type: type }).then(endEdits, () => setStatus('failed'))
  }

  function cancel() {
    endEdits()
    onCancel()
  }

  function changeType(chosen: number) {
    tracker.track('workspace_qm_question_type_change', {
      brand_id: brandId,
      from_type: type,
      to_type: chosen,
      is_new: !question,
    })
    edit({ type: chosen })
  }

  function onKeyDown({ key, nativeEvent }: KeyboardEvent) {
    if (nativeEvent.isComposing) return
    if (key === 'Enter') {
      // Otherwise the same key press could activate the button that gets the focus back.
      nativeEvent.preventDefault()
      save()
    } else if (key === 'Escape') cancel()
  }

  /** The closing type list focuses its button. Typing should go on in the text field instead. */
  function onFocus({ currentTarget, target }: FocusEvent) {
    if (!isChoosingType.current || !currentTarget.contains(target)) return
    isChoosingType.current = false
    input.current?.focus()
  }

  function onBlur(event: FocusEvent) {
    // Only a deliberate save may replace what somebody else has written meanwhile.
    if (!hasLeft(event) || isChoosingType.current || status === 'outdated') return
    if (content.trim()) save()
    else afterPress(cancel)
  }

  return (
    <li className="border-t border-border py-1.5" onFocus={onFocus} onBlur={onBlur}>
      <div className="flex items-center gap-2">
        <Select
          aria-label="问题类型"
          className="w-23 shrink-0"
          options={QUESTION_TYPE_OPTIONS}
          value={type}
          disabled={status === 'saving'}
          onValueChange={changeType}
          onOpenChange={open => {
            if (open) isChoosingType.current = true
          }}
        />
        <Input
          ref={input}
          className="h-8 text-body-sm"
          aria-label={t('qm.questionPlaceholder')}
          aria-invalid={problem ? true : undefined}
          placeholder={t('qm.questionPlaceholder')}
          maxLength={MAX_LENGTH.QUESTION_CONTENT}
          disabled={status === 'saving'}
          value={content}
          onChange={event => edit({ content: event.target.value })}
          onKeyDown={onKeyDown}
        />
        <IconButton
          label={t('qm.cancel')}
          className="-ml-1 size-7"
          tabIndex={-1}
          onMouseDown={event => event.preventDefault()}
          onClick={cancel}
        >
          <X />
        </IconButton>
      </div>
      {problem && (
        <p role="alert" className="mt-1 ml-25 text-caption text-destructive">
          {problem}
        </p>
      )}
    </li>
  )
}
