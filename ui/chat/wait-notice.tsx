import { useQuery, useQueryClient } from '@tanstack/react-query'
import { type ReactNode, useEffect } from 'react'
import { desktopAPI } from '../bridge'
import { takeOver } from '../browser/takeover-dialog'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { text } from '../texts'
import { useWorkspaceStore } from '../workspace-store'

const t = text('workspace')

const PROGRESS_KEY = ['search-progress']

/** Returns the totals of the brand's running searches, if there are any. A failure shows no toast. */
function useSearchProgress() {
  const client = useQueryClient()
  const brandId = useWorkspaceStore(store => store.currentBrand?.id)
  const { data = [] } = useQuery({
    queryKey: PROGRESS_KEY,
    queryFn: async () => (await desktopAPI.search.getProgress()).data ?? [],
  })
  useEffect(
    () => desktopAPI.search.onProgressChanged(batches => client.setQueryData(PROGRESS_KEY, batches)),
    [client],
  )
  const batches = data.filter(batch => batch.brandId === brandId)
  if (!batches.length) return
  return {
    finished: batches.reduce((sum, batch) => sum + batch.finishedTasks, 0),
    total: batches.reduce((sum, batch) => sum + batch.totalTasks, 0),
  }
}

const showBrowser = () => useWorkspaceStore.setState({ activeTab: 'browser', isRightPanelOpen: true })

/**
 * Says what a running conversation is waiting for: the user's help in the browser, the platforms' answers, or the step
 * of the agent's plan.
 */
export function WaitNotice({ step }: { step?: string }) {
  const browserState = useWorkspaceStore(store => store.browserState)
  const reason = useWorkspaceStore(store => store.browserTakeoverReason)
  const isBrowserShown = useWorkspaceStore(store => store.isRightPanelOpen && store.activeTab === 'browser')
  const progress = useSearchProgress()

  if (browserState === 'awaiting_takeover')
    return (
      <Notice needsUser message={reason || t('browser.takeoverDialogTitle')}>
        <Button size="xs" onClick={takeOver}>
          {t('browser.takeoverNow')}
        </Button>
      </Notice>
    )
  const isWithUser = browserState === 'taken_over'
  // A request for the user's help keeps its reason until the page is handed back.
  const isHelping = isWithUser && reason
  if (!progress && !isHelping) return step && <Notice message={`正在进行${step}`} />
  return (
    <Notice
      needsUser={isWithUser}
      message={isWithUser ? t('browser.releasePrompt') : t('search.progress', progress)}
    >
      {browserState !== 'idle' && !isBrowserShown && (
        <Button variant="outline" size="xs" className="bg-card" onClick={showBrowser}>
          {t('search.showBrowser')}
        </Button>
      )}
    </Notice>
  )
}

const Notice = ({
  message,
  needsUser,
  children,
}: {
  message: string
  needsUser?: boolean
  children?: ReactNode
}) => (
  <div
    data-slot="wait-notice"
    className={cn(
      'mb-2 flex min-h-10 items-center gap-3 rounded-control px-3 py-1.5 text-body-sm',
      needsUser ? 'bg-warning-soft text-warning' : 'bg-info-soft text-info',
    )}
  >
    <p role="status" className="line-clamp-3 min-w-0 flex-1 tabular-nums wrap-anywhere">
      {message}
    </p>
    {children}
  </div>
)
