import { type ChangeEvent, useState } from 'react'
import { toast } from 'sonner'
import { formKey, useKeptEdits } from '../../kept-edits'
import { tracker } from '../../usage/tracker'
import { changedFields, type Edit } from '../records'
import type { Checked, Problem } from './checks'

export interface FormDialogProps<Values> {
  open: boolean
  brandId: string
  /** Shows its own outcome and rejects on failure. */
  onSave(edit: Edit<Values>): Promise<void>
  onClose(): void
}

interface FormOptions<Values> extends FormDialogProps<Values> {
  opened: Values
  check(values: Values): Checked<Values>
  /** What the usage events say about the form. */
  usage: { target: string; action_type: string; product_id?: string; competitor_id?: string }
}

type TextFields<Values> = {
  [Field in keyof Values]-?: Values[Field] extends string ? Field : never
}[keyof Values]

/** Usage events name the website after a product's other fields, although its message ranks higher. */
const inReportOrder = <Values>(problems: Problem<Values>[]) =>
  problems.toSorted((a, b) => Number(a.flag === 'websiteUrl') - Number(b.flag === 'websiteUrl'))

/** A dialog's private copy of a record, with its checks, its save and its cancel. Only these two discard the copy. */
export function useForm<Values extends object>({
  open,
  brandId,
  opened,
  check,
  usage,
  onSave,
  onClose,
}: FormOptions<Values>) {
  const key = formKey(brandId, usage.target, usage.product_id ?? usage.competitor_id)
  const { values, edit, endEdits, isRestored, isOutdated } = useKeptEdits(key, opened)
  const [problems, setProblems] = useState<Problem<Values>[]>([])
  const [busy, setBusy] = useState(false)

  function set<Field extends keyof Values>(field: Field, value: Values[Field]) {
    edit({ [field]: value } as unknown as Partial<Values>)
    setProblems(current => current.filter(problem => problem.field !== field))
  }

  function refuse(found: Problem<Values>[]) {
    const { target, action_type } = usage
    for (const { flag } of inReportOrder(found))
      tracker.track('workspace_brand_config_validation_error', {
        brand_id: brandId,
        target,
        action_type,
        field: flag,
      })
    setProblems(found)
    toast.error(found[0].message)
  }

  function onSubmit() {
    if (busy || !open) return
    const result = check(values)
    if (result.problems.length > 0) return refuse(result.problems)
    setBusy(true)
    // Both sides are formatted alike, so that formatting alone does not count as the user's change.
    onSave({ opened: check(opened).values, edited: result.values }).then(
      () => {
        endEdits()
        onClose()
      },
      () => setBusy(false),
    )
  }

  const changed = Object.keys(changedFields({ opened, edited: values }))
  function onCancel() {
    const is_dirty = changed.some(field => field !== 'logo_data')
    tracker.track('workspace_brand_config_cancel', { brand_id: brandId, ...usage, is_dirty })
    endEdits()
    onClose()
  }

  return {
    values,
    set,
    errorOf: (field: keyof Values) => problems.find(problem => problem.field === field)?.message,
    /** Returns the props that bind a text field. */
    bindText: <Field extends TextFields<Values>>(field: Field) => ({
      value: values[field],
      onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
        set(field, event.target.value as Values[Field]),
    }),
    /** Returns the props that bind a tag input. */
    bindTags: <Field extends keyof Values>(field: Field) => ({
      values: values[field],
      onChange: (tags: Values[Field]) => set(field, tags),
      typedKey: `${key}.${String(field)}-typed`,
    }),
    frame: { open, busy, isChanged: changed.length > 0, isRestored, isOutdated, onSubmit, onCancel },
  }
}
