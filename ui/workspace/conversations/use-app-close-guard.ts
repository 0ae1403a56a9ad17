import { useEffect } from 'react'
import { desktopAPI } from '../../bridge'
import { useConfirm } from '../../kit/use-confirm'
import { text } from '../../texts'
import type { Conversations } from './conversations'

const t = text('common')

const logFailure = (error: unknown) =>
  console.error('[CloseGuard] The main process could not be told:', error)

const reportRunning = (running: boolean) => void desktopAPI.window.setAgentRunning(running).catch(logFailure)

/** Holds back closing the window while a run streams. Returns the props of the dialog that asks the user. */
export function useAppCloseGuard(conversations: Conversations, isSending: boolean) {
  const { confirm, dialogProps } = useConfirm()

  useEffect(() => reportRunning(isSending), [isSending])
  useEffect(() => () => reportRunning(false), [])

  useEffect(() => {
    let isAsking = false
    async function answerCloseRequest() {
      if (isAsking) return
      if (conversations.state.isSending) {
        isAsking = true
        const isConfirmed = await confirm({
          title: t('workspaceToast.closeAppConfirmTitle'),
          description: t('workspaceToast.closeAppConfirmDescription'),
          confirmLabel: t('workspaceToast.closeAppConfirmConfirmLabel'),
          cancelLabel: t('workspaceToast.closeAppConfirmCancelLabel'),
          variant: 'destructive',
        })
        isAsking = false
        if (!isConfirmed) return desktopAPI.window.cancelClose()
        // The agent saves the answer so far, even if the application quits meanwhile.
        if (conversations.state.isSending) conversations.stop()
      }
      await desktopAPI.window.confirmClose()
    }
    return desktopAPI.window.onCloseRequest(() => void answerCloseRequest().catch(logFailure))
  }, [conversations, confirm])

  return dialogProps
}
