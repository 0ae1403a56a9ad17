import { X } from 'lucide-react'
import * as Base from 'radix-ui/dialog'
import { type ComponentProps, type ReactNode, useRef } from 'react'
import { text } from '../texts'
import { cn } from './cn'
import { isRepeatedClick } from './double-click'
import { IconButton } from './icon-button'

const t = text('common')

/** Returns the element to focus first: one that requests it, else the first field, else the first control. */
const firstStop = (panel: HTMLElement) =>
  panel.querySelector<HTMLElement>('[data-autofocus]') ??
  panel.querySelector<HTMLElement>(
    'input:enabled:not([type=hidden], [type=file]), textarea:enabled, [contenteditable=true]',
  ) ??
  // Focus on the cross would open its tooltip, which then takes the first Escape.
  (panel.querySelector('button:enabled')?.hasAttribute('data-dialog-close') ? panel : null)

export function Dialog({
  open,
  onClose,
  className,
  zIndex = 'z-50',
  closeOnBackdropClick = true,
  closeOnEscape,
  isFilledIn = false,
  children,
  ...props
}: {
  open: boolean
  /** Called on a click outside the dialog, on Escape and by `DialogClose`. The caller decides whether it closes. */
  onClose: () => void
  /** Classes for the panel, used to set its width. */
  className?: string
  /** The z-index class of the dialog's layer. */
  zIndex?: string
  closeOnBackdropClick?: boolean
  /** Unless it is set, Escape closes the dialog only while the user has entered nothing. */
  closeOnEscape?: boolean
  /** The dialog opened with something that the user had entered before. */
  isFilledIn?: boolean
  'aria-labelledby'?: string
  'aria-describedby'?: string
  'aria-label'?: string
  children: ReactNode
}) {
  const focusedBefore = useRef<Element>(null)
  // After a double click on the button that opens the dialog, the second click lands on the backdrop.
  const isSecondClick = useRef(false)
  // Neither a click beside the dialog nor Escape may discard what the user has entered.
  const hasInput = useRef(false)
  // Files that are dropped or chosen in the system's dialog raise no input event, so their button has this attribute.
  const noteChoice = ({ target }: { target: EventTarget }) => {
    hasInput.current ||= !!(target as Element).closest('[data-dialog-input]')
  }
  return (
    <Base.Root open={open} onOpenChange={next => !next && onClose()}>
      <Base.Portal>
        <Base.Overlay
          className={cn('motion-backdrop fixed inset-0 bg-backdrop', zIndex)}
          onMouseDown={event => {
            event.preventDefault() // The press would take the focus out of the dialog.
            isSecondClick.current = isRepeatedClick(event)
          }}
        />
        <div className={cn('pointer-events-none fixed inset-0 flex items-center justify-center p-6', zIndex)}>
          <Base.Content
            data-slot="dialog"
            aria-describedby={undefined}
            {...props}
            className={cn(
              'motion-dialog pointer-events-auto flex max-h-full w-full max-w-140 flex-col overflow-hidden rounded-dialog bg-popover shadow-dialog outline-none',
              'dark:border dark:border-border',
              className,
            )}
            onInput={() => {
              hasInput.current = true
            }}
            onClick={noteChoice}
            onDrop={noteChoice}
            onOpenAutoFocus={event => {
              hasInput.current = false
              focusedBefore.current = document.activeElement
              const stop = firstStop(event.target as HTMLElement)
              if (!stop) return
              event.preventDefault()
              stop.focus()
            }}
            onCloseAutoFocus={event => {
              event.preventDefault()
              // Something outside the dialog may have taken the focus while it was closing.
              if (document.activeElement !== document.body) return
              if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus()
            }}
            onEscapeKeyDown={event => {
              const closesList = (event.target as Element).matches?.('input[aria-expanded=true]')
              const mayClose = closeOnEscape ?? !(isFilledIn || hasInput.current)
              if (!mayClose || event.isComposing || closesList) event.preventDefault()
            }}
            onInteractOutside={event => {
              const onToast = (event.target as Element).closest?.('[data-sonner-toaster]')
              const mayDiscard = !isFilledIn && !hasInput.current
              if (!closeOnBackdropClick || !mayDiscard || isSecondClick.current || onToast)
                event.preventDefault()
            }}
          >
            {children}
          </Base.Content>
        </div>
      </Base.Portal>
    </Base.Root>
  )
}

export const DialogHeader = ({ className, ...props }: ComponentProps<'header'>) => (
  <header className={cn('relative shrink-0 px-6 pt-5', className)} {...props} />
)

export const DialogTitle = ({ className, ...props }: ComponentProps<typeof Base.Title>) => (
  <Base.Title className={cn('pr-10 text-display-sm', className)} {...props} />
)

export const DialogDescription = ({ className, ...props }: ComponentProps<typeof Base.Description>) => (
  <Base.Description
    className={cn('text-body wrap-anywhere text-secondary-foreground', className)}
    {...props}
  />
)

/** The close button in the corner of the header. */
export const DialogClose = ({
  label = t('close'),
  className,
  disabled,
}: {
  label?: string
  className?: string
  disabled?: boolean
}) => (
  <span className={cn('absolute top-4 right-4 flex rounded-control', className)}>
    <Base.Close asChild data-dialog-close>
      <IconButton label={label} disabled={disabled} className="rounded-[inherit] [&_svg]:size-4">
        <X />
      </IconButton>
    </Base.Close>
  </span>
)

/** The scrollable body of the dialog. */
export const DialogContent = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={cn('min-h-0 flex-1 overflow-y-auto px-6 py-5', className)} {...props} />
)

export const DialogFooter = ({ className, ...props }: ComponentProps<'footer'>) => (
  <footer
    className={cn('flex shrink-0 items-center justify-end gap-2 border-t border-border px-6 py-4', className)}
    {...props}
  />
)
