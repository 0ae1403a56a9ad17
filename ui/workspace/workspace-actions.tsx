import type { QueryClient } from '@tanstack/react-query'
import { flushSync } from 'react-dom'
import type { NavigateFunction } from 'react-router'
import { toast } from 'sonner'
import { archivedBrandName } from '../../common/archived-brand-name'
import { brandsApi } from '../brands/brands-api'
import { createdNoticeId } from '../brands/create-brand'
import { desktopAPI } from '../bridge'
import type { Confirm } from '../kit/use-confirm'
import { cronTasksApi } from '../scheduled-tasks/cron-tasks-api'
import type { SettingsSection } from '../settings/settings-dialog'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useWorkspaceStore } from '../workspace-store'
import type { Conversations } from './conversations/conversations'
import { followUpOf, opportunitiesApi, opportunitiesQuery } from './opportunities'

const t = text('workspace', 'common')

export type WorkspaceDialog = { type: 'settings'; section: SettingsSection } | { type: 'add-brand' }

interface Dependencies {
  client: QueryClient
  conversations: Conversations
  confirm: Confirm
  /** Asks before the active run is stopped. The question is withdrawn when the run ends by itself. */
  confirmStop: Confirm
  navigate: NavigateFunction
  openDialog(dialog: WorkspaceDialog): void
}

export type WorkspaceActions = ReturnType<typeof createWorkspaceActions>

/** The user's actions in the workspace, including their confirmation dialogs. */
export function createWorkspaceActions({
  client,
  conversations,
  confirm,
  confirmStop,
  navigate,
  openDialog,
}: Dependencies) {
  const { chats } = conversations
  const { brandId } = conversations.agent
  const { queryKey } = opportunitiesQuery(brandId)
  const findOpportunity = (id: string) => client.getQueryData(queryKey)?.find(item => item.id === id)
  const confirmLoss = (title: string, description: string) =>
    confirm({ title, description, variant: 'destructive' })

  /** Resolves to whether the user may leave the active conversation. A streaming run is stopped first, if they agree. */
  async function mayLeave(key: 'selectChat' | 'switchBrand' | 'createBrand' | 'goToSettings' | 'signOut') {
    if (!conversations.state.isSending) return true
    const isConfirmed = await confirmStop({
      title: t(`switchConfirm.title.${key}`),
      description: t(`switchConfirm.body.${key}`),
      cancelLabel: t(`switchConfirm.cancel.${key}`),
      confirmLabel: t(`switchConfirm.confirm.${key}`),
    })
    if (isConfirmed) conversations.stop()
    return isConfirmed
  }

  /** Called before any question is asked, whose dialog gives the focus back to where it was. */
  const focusComposer = () => useWorkspaceStore.getState().focusComposer?.()

  /** Null is the empty conversation. */
  async function selectChat(threadId: string | null) {
    focusComposer()
    if (threadId && threadId === conversations.state.activeChatId) return
    if (await mayLeave('selectChat')) conversations.show(threadId)
  }

  /** Resolves to whether the change was stored. */
  async function changeOpportunity(request: Promise<unknown>) {
    try {
      await request
    } catch (error) {
      console.error('Failed to change the opportunity:', error)
      return false
    }
    await client.invalidateQueries({ queryKey })
    return true
  }

  return {
    selectChat,

    wakeAgent: conversations.wakeAgent,

    renameChat: (threadId: string, title: string) => chats.rename(threadId, title),

    async deleteChat(threadId: string) {
      const name = chats.find(threadId)?.title
      if (!(await confirmLoss(t('confirmDeleteChatTitle'), t('confirmDeleteChat', { name })))) return
      const isShown = threadId === conversations.state.activeChatId
      const deletion = conversations.delete(threadId)
      // The button that had the focus goes with the row.
      if (isShown) focusComposer()
      await deletion
    },

    async createTask() {
      tracker.track('workspace_cron_create_click', { brand_id: brandId })
      if (conversations.state.isCreatingChat) return
      const { isRightPanelMaximized, setIsRightPanelMaximized } = useWorkspaceStore.getState()
      // A maximised panel covers the conversation, in which the agent asks for the details. The composer can take the
      // focus only once the panel is restored.
      flushSync(() => setIsRightPanelMaximized(false))
      focusComposer()
      if (!(await mayLeave('selectChat'))) return setIsRightPanelMaximized(isRightPanelMaximized)
      await conversations.startWith({ content: '请帮我创建一个定时任务。' })
    },

    async followUpOpportunity(id: string) {
      const item = findOpportunity(id)
      if (!item) return
      if (item.status === 'in_progress' && chats.find(item.chat_id)) return selectChat(item.chat_id)
      focusComposer()
      if (!(await mayLeave('selectChat'))) return
      const { message, title } = followUpOf(item)
      async function link(chat_id: string) {
        const change = opportunitiesApi.update(id, { status: 'in_progress', chat_id })
        if (!(await changeOpportunity(change))) toast.error(t('workspaceToast.opportunityLinkFailed'))
      }
      await conversations.startWith({ ...message, onAccepted: link }, title)
    },

    completeOpportunity: (id: string) =>
      changeOpportunity(opportunitiesApi.update(id, { status: 'completed' })),

    async dismissOpportunity(id: string) {
      const title = findOpportunity(id)?.title
      if (title && (await confirmLoss(t('confirmDismissTitle'), t('confirmDismiss', { title }))))
        await changeOpportunity(opportunitiesApi.update(id, { status: 'dismissed' }))
    },

    async deleteOpportunity(id: string) {
      const title = findOpportunity(id)?.title
      const question = t('confirmDeleteOpportunity', { title })
      if (title && (await confirmLoss(t('confirmDeleteOpportunityTitle'), question)))
        await changeOpportunity(opportunitiesApi.delete(id))
    },

    async openSettings(section: SettingsSection) {
      if (await mayLeave('goToSettings')) openDialog({ type: 'settings', section })
    },

    maySignOut: () => mayLeave('signOut'),

    async switchBrand(id: string) {
      // Without a history, the mouse's back button cannot leave a running conversation or open a deleted brand.
      if (await mayLeave('switchBrand')) void navigate(`/brand/${id}`, { replace: true })
    },

    async createBrand() {
      if (await mayLeave('createBrand')) openDialog({ type: 'add-brand' })
    },

    async deleteBrand(id: string, name: string) {
      const { data: folder } = await desktopAPI.localfiles.readInfo(`brands/${id}`)
      const isConfirmed = await confirm({
        title: '删除品牌',
        description: `「${name}」会从应用中移除，定时任务也会停止，之后无法在应用中恢复。`,
        children: (
          <p className="mt-2 text-body-sm wrap-anywhere text-muted-foreground select-text">
            它的数据不会从这台电脑上删除{folder ? `，文件保留在：${folder.fullPath}` : '。'}
          </p>
        ),
        confirmLabel: '确认删除',
        variant: 'destructive',
      })
      if (!isConfirmed) return
      try {
        await archiveBrand(id)
        toast.dismiss(createdNoticeId(id))
        void client.invalidateQueries({ queryKey: ['brands'] })
        if (id !== brandId) return void toast.success('品牌已删除')
        // Without the list, the start page looks for the next brand again.
        const [next] = await brandsApi.list().catch(() => [])
        void navigate(next ? `/brand/${next.id}` : '/', { replace: true })
      } catch (error) {
        console.error('Failed to delete the brand:', error)
        toast.error(t('workspaceToast.operationFailed'))
      }
    },
  }
}

async function archiveBrand(id: string) {
  const { name } = await brandsApi.get(id)
  await brandsApi.update(id, { name: archivedBrandName(name), status: 'archived' })
  await cronTasksApi.stopAllForBrand(id).catch(error => console.error('Failed to stop the tasks:', error))
}
