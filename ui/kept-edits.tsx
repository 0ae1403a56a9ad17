import { useContext, useEffect, useRef, useState } from 'react'
import { useStableCallback } from './kit/use-stable-callback'
import { UnsentInputContext } from './unsent-input'

interface KeptField {
  value: unknown
  /** What the record held when the user began to edit it. */
  opened: unknown
}

/** Names what a form edits. Without an id, it is a new record. */
export const formKey = (brandId: string, kind: string, id = 'new') => `${brandId}.${kind}-${id}`

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/**
 * The fields of a record that the user has changed in a form. They are filled in again when the form is opened the next
 * time, unless it was saved or cancelled: the form can also go away because the agent needs the user, or in a crash.
 */
export function useKeptEdits<Values extends object>(key: string, opened: Values) {
  const input = useContext(UnsentInputContext)
  const hasEnded = useRef(false)
  const keyOf = (field: string) => `${key}.${field}`
  const [restored] = useState(() => {
    const edits: Partial<Values> = {}
    let isOutdated = false
    for (const field in opened) {
      const kept = input.get<KeptField>(keyOf(field))
      if (!kept || isSame(kept.value, opened[field])) continue
      edits[field] = kept.value as Values[typeof field]
      isOutdated ||= !isSame(kept.opened, opened[field])
    }
    return { edits, isOutdated, isRestored: input.hasBelow(key) }
  })
  const [edits, setEdits] = useState(restored.edits)

  function edit(changes: Partial<Values>) {
    setEdits(current => ({ ...current, ...changes }))
    if (hasEnded.current) return
    for (const field in changes) {
      const value = changes[field]
      const isChanged = !isSame(value, opened[field])
      input.set(keyOf(field), isChanged ? { value, opened: opened[field] } : undefined)
    }
  }

  /** Call this when the edits are saved or discarded. A form that was cancelled during its save ends only once. */
  function endEdits() {
    if (!hasEnded.current) input.removeBelow(key)
    hasEnded.current = true
  }

  return {
    values: { ...opened, ...edits },
    edits,
    edit,
    endEdits,
    isRestored: restored.isRestored,
    /** The record has changed since in a field that the user has edited. */
    isOutdated: restored.isOutdated,
  }
}

/** Shows the record whose form went away while the user was filling it in. The records are missing until they load. */
export function useInterruptedForm<Subject>(
  records: Subject[] | undefined,
  keyOf: (record: Subject) => string,
  show: (record: Subject) => void,
) {
  const input = useContext(UnsentInputContext)
  const showInterrupted = useStableCallback(() => {
    const interrupted = records?.find(record => input.hasBelow(keyOf(record)))
    if (interrupted) show(interrupted)
  })
  const isLoaded = !!records
  useEffect(() => {
    if (isLoaded) showInterrupted()
  }, [isLoaded, showInterrupted])
}

/** A text that is being typed and belongs to no field yet. */
export function useKeptText(key: string) {
  const input = useContext(UnsentInputContext)
  const [text, setText] = useState(() => input.get<string>(key) ?? '')
  function type(next: string) {
    setText(next)
    input.set(key, next || undefined)
  }
  return [text, type] as const
}

export const RestoredNotice = ({ isRestored, isOutdated }: { isRestored: boolean; isOutdated: boolean }) =>
  isRestored && (
    <p role="status" className="text-body-sm text-muted-foreground">
      {isOutdated
        ? '已恢复您上次填写的内容。这条记录后来有了改动：保存以您的内容为准，取消则保留改动。'
        : '已恢复您上次填写、还没有保存的内容。'}
    </p>
  )
