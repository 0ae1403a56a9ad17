import { useId } from 'react'
import { flushSync } from 'react-dom'
import { browserAPI } from '../bridge'
import { Button } from '../kit/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../kit/dialog'
import { StrongText, text } from '../texts'
import { useWorkspaceStore } from '../workspace-store'
import { focusPage } from './webview-layer'

const t = text('workspace')

const DEFAULT_DESCRIPTION = t('browser.takeoverDialogDescription').replace(
  /「.*?」|".*?"/g,
  '<strong>$&</strong>',
)

const postpone = () => useWorkspaceStore.getState().setBrowserTakeoverDialogDismissed(true)

/** Gives the user control of the embedded page and shows it. */
export async function takeOver() {
  try {
    await browserAPI.takeover()
    // A page that is still out of sight cannot take the focus.
    flushSync(() =>
      useWorkspaceStore.setState({
        activeTab: 'browser',
        isRightPanelOpen: true,
        viewingLocalFilePath: null,
      }),
    )
    focusPage()
  } catch (error) {
    console.error('Takeover failed', error)
  }
}

/** Asks the user to take the browser over when automation needs them, for example to sign in. */
export function TakeoverDialog() {
  const descriptionId = useId()
  const reason = useWorkspaceStore(store => store.browserTakeoverReason)
  const isOpen = useWorkspaceStore(
    store => store.browserState === 'awaiting_takeover' && !store.browserTakeoverDialogDismissed,
  )
  return (
    <Dialog
      open={isOpen}
      onClose={postpone}
      closeOnEscape={false}
      closeOnBackdropClick={false}
      // It can open while any other dialog is in use.
      zIndex="z-[60]"
      className="max-w-96"
      aria-describedby={descriptionId}
    >
      <DialogHeader className="px-5">
        <DialogTitle className="text-heading">{t('browser.takeoverDialogTitle')}</DialogTitle>
      </DialogHeader>
      {/* The dialog opens unasked, so the focus goes to its text: a key meant for the chat must not press a button. */}
      <DialogContent tabIndex={-1} data-autofocus className="px-5 pt-1 pb-4 outline-none">
        <DialogDescription id={descriptionId} className="whitespace-pre-line">
          {reason || <StrongText text={DEFAULT_DESCRIPTION} values={{}} />}
        </DialogDescription>
      </DialogContent>
      <DialogFooter className="px-5 py-3">
        <Button variant="outline" onClick={postpone}>
          {t('browser.takeoverLater')}
        </Button>
        <Button onClick={takeOver}>{t('browser.takeoverNow')}</Button>
      </DialogFooter>
    </Dialog>
  )
}
