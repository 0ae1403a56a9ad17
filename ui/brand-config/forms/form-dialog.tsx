import type { ReactNode } from 'react'
import { RestoredNotice } from '../../kept-edits'
import { Button } from '../../kit/button'
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../kit/dialog'
import { text } from '../../texts'
import { useTrackScreen } from '../../usage/use-track-screen'

const t = text('workspace')

/** The frame of the three edit dialogs. Once something was changed, only its buttons close it. */
export function FormDialog({
  open,
  busy,
  isChanged,
  isRestored,
  isOutdated,
  title,
  screenName,
  saveLabel = t('bc.confirm'),
  className,
  onSubmit,
  onCancel,
  children,
}: {
  open: boolean
  busy: boolean
  isChanged: boolean
  isRestored: boolean
  isOutdated: boolean
  title: string
  screenName: string
  saveLabel?: string
  className?: string
  onSubmit(): void
  onCancel(): void
  children: ReactNode
}) {
  useTrackScreen(screenName, { isModal: true, active: open })
  return (
    <Dialog open={open} onClose={onCancel} isFilledIn={isChanged || isRestored} className={className}>
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
        <DialogClose label={t('bc.cancel')} />
      </DialogHeader>
      <form
        noValidate
        className="contents"
        onSubmit={event => {
          event.preventDefault()
          onSubmit()
        }}
      >
        <DialogContent className="flex flex-col gap-4">
          <RestoredNotice isRestored={isRestored} isOutdated={isOutdated} />
          {children}
        </DialogContent>
        <DialogFooter>
          <Button variant="outline" disabled={busy} onClick={onCancel}>
            {t('bc.cancel')}
          </Button>
          <Button
            type="submit"
            busy={busy}
            // Leaving a tag input adds its text, which can resize the dialog and move this button from under the
            // pointer. The focus therefore moves only when the click is complete.
            onMouseDown={event => event.preventDefault()}
            onClick={event => event.currentTarget.focus()}
          >
            {busy ? t('bc.saving') : saveLabel}
          </Button>
        </DialogFooter>
      </form>
    </Dialog>
  )
}
