import { useQueryClient } from '@tanstack/react-query'
import { lazy, Suspense, useCallback, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { Navigate, useNavigate, useParams } from 'react-router'
import { uuidForm } from '../../common/uuid'
import { AddBrandDialog } from '../brands/add-brand-dialog'
import { TakeoverDialog } from '../browser/takeover-dialog'
import { useBrowserStatus } from '../browser/use-browser-status'
import { WebviewLayers } from '../browser/webview-layers'
import { ConfirmDialog } from '../kit/confirm-dialog'
import { ErrorState, Waiting } from '../kit/placeholders'
import { useConfirm } from '../kit/use-confirm'
import { tellOfUnfinishedImports } from '../knowledge/import/import-notices'
import { tellOfLostOutcomes } from '../publishing/accounts/unfinished-posts-guard'
import { PublishFlowCoordinator } from '../publishing/publish-flow-coordinator'
import { SettingsDialog } from '../settings/settings-dialog'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useTrackScreen } from '../usage/use-track-screen'
import { useWorkspaceStore } from '../workspace-store'
import { ChatPane } from './conversations/chat-pane'
import { useBackgroundRunningThreadIds } from './conversations/use-running-threads'
import { LeftNav } from './left-nav/left-nav'
import { PaneLayout } from './panes/pane-layout'
import { RightPanel } from './right-panel/right-panel'
import { OnboardingGuide } from './tour/onboarding-guide'
import { useRouteState } from './use-route-state'
import { useWorkspaceData } from './use-workspace-data'
import { createWorkspaceActions, type WorkspaceDialog } from './workspace-actions'

const t = text('common')

const LocalFileViewerModal = lazy(async () => ({
  default: (await import('../viewers/local-file-viewer-modal')).LocalFileViewerModal,
}))

/** The page of one brand. It stays mounted when the brand changes, and with it the embedded browser. */
export function BrandWorkspace() {
  const { brandId = '' } = useParams()
  const isViewingFile = useWorkspaceStore(store => !!store.viewingLocalFilePath)
  useBrowserStatus()
  useEffect(tellOfUnfinishedImports, [])
  useEffect(tellOfLostOutcomes, [])
  if (!uuidForm.test(brandId)) return <Navigate to="/" replace />
  return (
    <>
      <WebviewLayers />
      <BrandWorkspaceContent brandId={brandId} />
      <Suspense>{isViewingFile && <LocalFileViewerModal />}</Suspense>
      <PublishFlowCoordinator brandId={brandId} />
      <TakeoverDialog />
    </>
  )
}

function BrandWorkspaceContent({ brandId }: { brandId: string }) {
  useTrackScreen('brand_workspace')
  const client = useQueryClient()
  const navigate = useNavigate()
  const brand = useWorkspaceStore(store => store.currentBrand)
  const data = useWorkspaceData(brandId)
  const { conversations, chats, activeChatId, isSending, isInitializing, isDataLoaded, brandError } = data
  const { confirm, dialogProps } = useConfirm()
  const { confirm: confirmStop, dialogProps: stopDialogProps } = useConfirm(isSending)
  const [dialog, openDialog] = useState<WorkspaceDialog & { isSetAside?: boolean }>()
  const closeDialog = () => openDialog(undefined)
  const shownDialog = dialog?.isSetAside ? undefined : dialog
  const isPageTakenOver = useWorkspaceStore(store => store.browserState === 'taken_over')
  // Runs before the page takes the focus, which an open dialog would take back.
  useLayoutEffect(() => {
    // A dialog that is open would cover the page that the user takes over. It returns when the page is handed back.
    openDialog(dialog => dialog && { ...dialog, isSetAside: isPageTakenOver })
  }, [isPageTakenOver])
  const actions = useMemo(
    () => createWorkspaceActions({ client, conversations, confirm, confirmStop, navigate, openDialog }),
    [client, conversations, confirm, confirmStop, navigate],
  )
  useRouteState(actions, isDataLoaded)

  const runningThreads = useBackgroundRunningThreadIds()
  const runningChatIds = useMemo(
    () => new Set([...runningThreads.keys(), ...(isSending && activeChatId ? [activeChatId] : [])]),
    [runningThreads, isSending, activeChatId],
  )
  const activeChat = chats.find(chat => chat.threadId === activeChatId)

  const [isLeftNavOpen, setIsLeftNavOpen] = useState(true)
  const collapseLeftNav = useCallback(() => setIsLeftNavOpen(false), [])
  const expandLeftNav = useCallback(() => {
    tracker.track('workspace_panel_toggle', { panel: 'left', action: 'expand' })
    setIsLeftNavOpen(true)
  }, [])

  if (brandError?.code === 'not_found') return <Navigate to="/" replace />
  if (brandError) return <LoadFailure message={brandError.message} onReload={data.reloadBrand} />
  if (!brand) return <Waiting text={t('loadingBrand')} />
  return (
    <>
      <PaneLayout
        isLeftOpen={isLeftNavOpen}
        onCollapseLeft={collapseLeftNav}
        left={
          <LeftNav
            brand={brand}
            chats={chats}
            opportunities={data.opportunities}
            activeChatId={activeChatId}
            runningChatIds={runningChatIds}
            isLoading={!isDataLoaded}
            onRetryChats={data.reloadFailedChats}
            onRetryOpportunities={data.reloadFailedOpportunities}
            isInitializing={isInitializing}
            isImporting={data.isImporting}
            isCreatingChat={data.isCreatingChat}
            actions={actions}
            onToggleCollapse={collapseLeftNav}
          />
        }
        chat={
          <ChatPane
            key={brandId}
            conversations={conversations}
            title={activeChat?.title}
            isScheduled={activeChat?.source === 'cron'}
            runError={activeChat?.runError}
            isRunningElsewhere={!!activeChatId && runningThreads.has(activeChatId)}
            isRestoring={data.isRestoring}
            isLeftNavOpen={isLeftNavOpen}
            onExpandLeftNav={expandLeftNav}
          />
        }
        right={<RightPanel brandId={brandId} onCreateTaskClick={actions.createTask} />}
      />
      {shownDialog?.type === 'settings' && (
        <SettingsDialog initialMenu={shownDialog.section} onClose={closeDialog} />
      )}
      <AddBrandDialog
        open={shownDialog?.type === 'add-brand'}
        onOpenChange={closeDialog}
        onBrandCreated={({ id }) => {
          closeDialog()
          void actions.switchBrand(id)
        }}
      />
      <ConfirmDialog {...dialogProps} />
      <ConfirmDialog {...stopDialogProps} />
      <OnboardingGuide enabled={isDataLoaded && !isInitializing} onExpandLeftNav={expandLeftNav} />
    </>
  )
}

const LoadFailure = ({ message, onReload }: { message: string; onReload(): void }) => (
  <ErrorState className="h-screen" title="品牌信息加载失败" hint={message} onRetry={onReload} />
)
