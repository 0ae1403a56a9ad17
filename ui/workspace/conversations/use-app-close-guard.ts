import { useEffect } from 'react'
import { within } from '../../../common/within'
import { agentTransport, desktopAPI } from '../../bridge'
import { useConfirm } from '../../kit/use-confirm'
import { text } from '../../texts'
import type { Conversations } from './conversations'

const t = text('common')

const SAVE_TIMEOUT_MS = 3000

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
        await stopAndSave(conversations)
      }
      await desktopAPI.window.confirmClose()
    }
    return desktopAPI.window.onCloseRequest(() => void answerCloseRequest().catch(logFailure))
  }, [conversations, confirm])

  return dialogProps
}

/** Waits for the stopped run to report its end. A quit before then would end the agent while it saves the answer. */
async function stopAndSave(conversations: Conversations) {
  const { activeChatId, isSending } = conversations.state
  if (!isSending) return
  let unsubscribe = () => {}
  const ended = new Promise<void>(resolve => {
    unsubscribe = agentTransport.onAppEvent((_, event) => {
      if (event.type === 'ThreadRunChanged' && event.threadId === activeChatId && event.status !== 'started')
        resolve()
    })
  })
  conversations.stop()
  await within(SAVE_TIMEOUT_MS, ended, () => new Error('The run did not report its end')).catch(console.warn)
  unsubscribe()
}
