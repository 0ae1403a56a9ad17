import { TriangleAlert } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { text } from '../texts'
import { Button } from './button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog'

const t = text('common')

/** Asks the user to confirm an action. The caller is responsible for closing it. */
export function ConfirmDialog({
  open,
  title,
  description,
  confirmLabel = t('confirm'),
  cancelLabel = t('cancel'),
  variant = 'default',
  loading = false,
  error,
  onConfirm,
  onCancel,
  children,
}: {
  open: boolean
  title: ReactNode
  description?: ReactNode
  confirmLabel?: string
  cancelLabel?: string
  variant?: 'default' | 'destructive'
  loading?: boolean
  error?: string
  onConfirm: () => void
  onCancel: () => void
  /** Details shown below the description. */
  children?: ReactNode
}) {
  const descriptionId = useId()
  const destructive = variant === 'destructive'
  const buttonSize = 'h-11 min-w-11 px-5 with-icon:px-5'
  return (
    <Dialog
      open={open}
      onClose={onCancel}
      closeOnBackdropClick={!loading}
      closeOnEscape={!loading}
      className="max-w-96"
      zIndex="z-[60]"
      aria-describedby={description ? descriptionId : undefined}
    >
      <DialogHeader className="px-5">
        <DialogTitle className="pr-0 text-heading">{title}</DialogTitle>
      </DialogHeader>
      <DialogContent className="px-5 pt-1 pb-4">
        {description && (
          <DialogDescription
            id={descriptionId}
            className={destructive ? 'font-medium text-destructive' : 'text-muted-foreground'}
          >
            {description}
          </DialogDescription>
        )}
        {children}
        {error && (
          <p role="alert" className="mt-2 text-body-sm text-destructive">
            {error}
          </p>
        )}
      </DialogContent>
      <DialogFooter className="px-5 py-3">
        <Button
          variant="outline"
          className={buttonSize}
          disabled={loading}
          data-autofocus={destructive || undefined}
          onClick={onCancel}
        >
          {cancelLabel}
        </Button>
        <Button
          variant={variant}
          className={buttonSize}
          busy={loading}
          data-autofocus={!destructive || undefined}
          onClick={onConfirm}
        >
          {destructive && <TriangleAlert />}
          {confirmLabel}
        </Button>
      </DialogFooter>
    </Dialog>
  )
}
