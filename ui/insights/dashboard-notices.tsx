import { notifyManager, type Query, type QueryFilters, useQuery, useQueryClient } from '@tanstack/react-query'
import { CircleAlert, CircleCheck } from 'lucide-react'
import {
  type ComponentProps,
  type ReactNode,
  useCallback,
  useEffect,
  useState,
  useSyncExternalStore,
} from 'react'
import { desktopAPI } from '../bridge'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { Spinner } from '../kit/spinner'
import { text } from '../texts'

const t = text('workspace')

const QUEUE_KEY = ['analysis-queue']

/**
 * Returns how many of the brand's answers await their analysis, how long that takes and what is in the way. A failure
 * counts as none and shows no toast.
 */
function useWaitingAnswers(brandId: string) {
  const client = useQueryClient()
  const { data } = useQuery({
    queryKey: QUEUE_KEY,
    queryFn: async () => (await desktopAPI.analysis.getQueue()).data ?? null,
  })
  useEffect(
    () => desktopAPI.analysis.onQueueChecked(queue => client.setQueryData(QUEUE_KEY, queue)),
    [client],
  )
  // The queue is checked at intervals, but it grows with every answer of a running search.
  useEffect(
    () => desktopAPI.search.onProgressChanged(() => void client.invalidateQueries({ queryKey: QUEUE_KEY })),
    [client],
  )
  const { waiting = {}, refused = {}, obstacle, minutesLeft } = data ?? {}
  return { waiting: waiting[brandId] ?? 0, refused: refused[brandId], obstacle, minutesLeft }
}

/** The key of a dashboard's section holds the filter in third place. */
const isSection = ({ queryKey: [, , filter] }: Query) => filter instanceof Object && 'startTime' in filter

const FAILED_SECTIONS: QueryFilters = {
  type: 'active',
  fetchStatus: 'idle',
  predicate: query => isSection(query) && query.state.status === 'error',
}

interface DashboardNoticesProps {
  brandId: string
  /** Called before the figures load again. */
  onReload(): void
}

/** Tells the reader when a dashboard's figures are incomplete. */
export const DashboardNotices = (props: DashboardNoticesProps) => (
  <>
    <FailureNotice />
    <AnalysisNotice {...props} />
  </>
)

/**
 * Explains why new answers are not in the figures yet. It offers a reload instead of starting one, because a long
 * queue would otherwise redraw the dashboard under the reader again and again.
 */
function AnalysisNotice({ brandId, onReload }: DashboardNoticesProps) {
  const client = useQueryClient()
  const { waiting, refused, obstacle, minutesLeft } = useWaitingAnswers(brandId)
  const [seen, setSeen] = useState({ waiting, isOutdated: false })
  if (seen.waiting !== waiting) setSeen({ waiting, isOutdated: seen.isOutdated || waiting < seen.waiting })

  function reload() {
    setSeen({ waiting, isOutdated: false })
    onReload()
    void client.invalidateQueries({ predicate: isSection })
  }

  if (!waiting && !seen.isOutdated) return null
  const reloadIfOutdated = seen.isOutdated ? reload : undefined
  if (waiting && obstacle)
    return (
      <Notice
        role="status"
        className="bg-warning-soft text-warning"
        icon={<CircleAlert aria-hidden />}
        onReload={reloadIfOutdated}
      >
        {t('bi.queue.obstacle', { count: waiting, reason: obstacle })}
      </Notice>
    )
  const inProgress = waiting - (refused?.count ?? 0)
  return (
    <>
      {(inProgress > 0 || seen.isOutdated) && (
        <Notice
          role="status"
          className="bg-info-soft text-info"
          icon={inProgress > 0 ? <Spinner className="size-4" /> : <CircleCheck aria-hidden />}
          onReload={reloadIfOutdated}
        >
          {inProgress > 0
            ? t('bi.queue.waiting', { count: inProgress }) + describeTimeLeft(minutesLeft)
            : t('bi.queue.ended')}
        </Notice>
      )}
      {refused && (
        <Notice role="status" className="bg-warning-soft text-warning" icon={<CircleAlert aria-hidden />}>
          {t('bi.queue.refused', refused)}
        </Notice>
      )}
    </>
  )
}

/** The answers of all brands wait in one queue. */
function describeTimeLeft(minutes?: number | null) {
  if (!minutes) return ''
  return `，约 ${minutes < 90 ? `${minutes} 分钟` : `${Math.round(minutes / 60)} 小时`}后全部完成`
}

/** Stays while a section has failed to load, because its card looks the same as one without data. */
function FailureNotice() {
  const client = useQueryClient()
  const cache = client.getQueryCache()
  const subscribe = useCallback(
    (onChange: () => void) => cache.subscribe(notifyManager.batchCalls(onChange)),
    [cache],
  )
  const hasFailed = useSyncExternalStore(subscribe, () => cache.findAll(FAILED_SECTIONS).length > 0)
  if (!hasFailed) return null
  return (
    <Notice
      role="alert"
      className="bg-destructive-soft text-destructive"
      icon={<CircleAlert aria-hidden />}
      onReload={() => void client.refetchQueries(FAILED_SECTIONS)}
    >
      {t('bi.loadFailed')}
    </Notice>
  )
}

const Notice = ({
  icon,
  onReload,
  className,
  children,
  ...props
}: ComponentProps<'div'> & { icon: ReactNode; onReload?(): void }) => (
  <div
    className={cn(
      'flex min-h-10 items-center gap-2 rounded-control px-3 text-body-sm [&>svg]:size-4 [&>svg]:shrink-0',
      className,
    )}
    {...props}
  >
    {icon}
    <span className="flex-1 py-1">{children}</span>
    {onReload && (
      <Button variant="link" size="sm" onClick={onReload}>
        {t('bi.queue.reload')}
      </Button>
    )}
  </div>
)
