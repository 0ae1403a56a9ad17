import { useEffect } from 'react'
import { desktopAPI } from '../../bridge'
import { useConfirm } from '../../kit/use-confirm'
import { text } from '../../texts'
import type { Conversations } from './conversations'

const t = text('common')

const logFailure = (error: unknown) =>
  console.error('[CloseGuard] The main process could not be told:', error)

/** Holds back closing the window while a run streams. Returns the props of the dialog that asks the user. */
export function useAppCloseGuard(conversations: Conversations, isSending: boolean) {
  const { confirm, dialogProps } = useConfirm()

  useEffect(() => {
    const report = (running: boolean) => void desktopAPI.window.setAgentRunning(running).catch(logFailure)
    report(isSending)
    return () => {
      if (isSending) report(false)
    }
  }, [isSending])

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
        conversations.stop()
      }
      await desktopAPI.window.confirmClose()
    }
    return desktopAPI.window.onCloseRequest(() => void answerCloseRequest().catch(logFailure))
  }, [conversations, confirm])

  return dialogProps
}
