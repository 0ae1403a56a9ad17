import { useEffect } from 'react'
import { checkBeforeClose, logFailure } from '../../app/close-checks'
import { desktopAPI } from '../../bridge'
import { useConfirm } from '../../kit/use-confirm'
import { text } from '../../texts'
import type { Conversations } from './conversations'

const t = text('common')

const reportRunning = (running: boolean) => void desktopAPI.window.setAgentRunning(running).catch(logFailure)

/** Holds back closing the window while a run streams. Returns the props of the dialog that asks the user. */
export function useAppCloseGuard(conversations: Conversations, isSending: boolean) {
  const { confirm, dialogProps } = useConfirm(isSending)

  useEffect(() => reportRunning(isSending), [isSending])
  useEffect(() => () => reportRunning(false), [])

  useEffect(
    () =>
      checkBeforeClose(async () => {
        if (!conversations.state.isSending) return true
        const isConfirmed = await confirm({
          title: t('workspaceToast.closeAppConfirmTitle'),
          description: t('workspaceToast.closeAppConfirmDescription'),
          confirmLabel: t('workspaceToast.closeAppConfirmConfirmLabel'),
          cancelLabel: t('workspaceToast.closeAppConfirmCancelLabel'),
          variant: 'destructive',
        })
        // The agent saves the answer so far, even if the application quits meanwhile.
        if (isConfirmed && conversations.state.isSending) conversations.stop()
        return isConfirmed
      }),
    [conversations, confirm],
  )

  return dialogProps
}
