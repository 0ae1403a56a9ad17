import { type ComponentProps, useCallback, useEffect, useEffectEvent, useState } from 'react'
import type { ConfirmDialog } from './confirm-dialog'

type Question = Omit<ComponentProps<typeof ConfirmDialog>, 'open' | 'onConfirm' | 'onCancel'>

/** Resolves to true when the user confirms, and to false when they cancel or the screen goes away. */
export type Confirm = (question: Question) => Promise<boolean>

/**
 * Returns `confirm` and the props of the `ConfirmDialog` that the caller renders for it. An open question is withdrawn,
 * as if the user had cancelled, when `hasReason` becomes false.
 */
export function useConfirm(hasReason = true) {
  const [request, setRequest] = useState<{ question: Question; resolve(confirmed: boolean): void }>()
  // Separate from the request, so that the texts stay while the dialog fades out.
  const [open, setOpen] = useState(false)

  useEffect(() => () => request?.resolve(false), [request])

  const confirm: Confirm = useCallback(
    question =>
      new Promise(resolve => {
        setRequest({ question, resolve })
        setOpen(true)
      }),
    [],
  )

  const settle = (confirmed: boolean) => () => {
    setOpen(false)
    request?.resolve(confirmed)
  }

  const withdraw = useEffectEvent(settle(false))
  useEffect(() => {
    if (!hasReason) withdraw()
  }, [hasReason])

  return {
    confirm,
    dialogProps: { title: '', ...request?.question, open, onConfirm: settle(true), onCancel: settle(false) },
  }
}
