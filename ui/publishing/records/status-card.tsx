import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { isAwaited, type PublishRecord } from '../../../common/publish-records'
import { Badge } from '../../kit/badge'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { formatCreatedAt } from '../../kit/format'
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover'
import { useHoverCard } from '../../kit/use-hover-card'
import { text } from '../../texts'
import type { RecordActions } from './record-actions'
import { isPaid, isRefusedPlacement, mediumName, statusLook } from './record-display'

const t = text('workspace')

const OPEN_DELAY_MS = 150
const CLOSE_DELAY_MS = 200

const STATUS_CHANGE_OPTIONS = [
  { status: 'pending_review', label: t('pi.publishTracking.markAsPendingReview'), dot: 'bg-warning' },
  { status: 'published', label: t('pi.publishTracking.markAsPublished'), dot: 'bg-success' },
  { status: 'rejected', label: t('pi.publishTracking.markAsRejected'), dot: 'bg-destructive' },
] as const

/** A record's status badge. Hovering over it or pressing it opens a card that explains the status. */
export function StatusCard({ record, actions }: { record: PublishRecord; actions: RecordActions }) {
  const card = useHoverCard(OPEN_DELAY_MS, CLOSE_DELAY_MS)
  const [isChanging, setChanging] = useState(false)
  const [isRefreshing, setRefreshing] = useState(false)
  const { tone, label } = statusLook(record)
  const badge = <Badge tone={tone}>{label}</Badge>

  return (
    <Popover {...card.root}>
      <PopoverTrigger
        render={
          <button type="button" className="flex shrink-0 rounded-chip" {...card.hover} {...card.trigger}>
            {badge}
          </button>
        }
      />
      <PopoverContent aria-label={label} className="flex w-66 flex-col gap-2" {...card.content}>
        <div className="flex items-center gap-2">
          {badge}
          <span className="truncate font-semibold">{mediumName(record)}</span>
        </div>
        <Explanation record={record} />
        {isAwaited(record) && record.order_id && (
          <Button
            variant="outline"
            size="sm"
            busy={isRefreshing}
            onClick={() => {
              setRefreshing(true)
              void actions.refreshOrder(record).then(() => setRefreshing(false))
            }}
          >
            <RefreshCw />
            {t(isRefreshing ? 'pi.publishTracking.refreshingStatus' : 'pi.publishTracking.refreshStatus')}
          </Button>
        )}
        {!isPaid(record) && (
          <div className="-mx-3 -mb-2 flex flex-col border-t border-border px-1 pt-2">
            <p className="px-2 pb-1 text-caption text-muted-foreground">
              {t('pi.publishTracking.manualStatusChange')}
            </p>
            {STATUS_CHANGE_OPTIONS.filter(({ status }) => status !== record.status).map(option => (
              <Button
                key={option.status}
                variant="ghost"
                size="sm"
                className="justify-start gap-2 px-2 text-body-sm font-normal text-foreground dark:hover:bg-elevated"
                disabled={isChanging}
                onClick={() => {
                  card.close()
                  setChanging(true)
                  void actions.setStatus(record, option.status).then(() => setChanging(false))
                }}
              >
                <span className={cn('size-1.5 rounded-full', option.dot)} />
                {option.label}
              </Button>
            ))}
          </div>
        )}
      </PopoverContent>
    </Popover>
  )
}

function Explanation({ record }: { record: PublishRecord }) {
  const [openedAt] = useState(Date.now)
  const { failure_message, expected_publish_at, status } = record
  if (isRefusedPlacement(record) || (isPaid(record) && failure_message))
    return (
      <div className="wrap-anywhere text-destructive">
        <p className="font-semibold">{t('pi.publishTracking.failureReasonTitle')}</p>
        <p>{failure_message || t('pi.publishTracking.defaultFailureMessage')}</p>
      </div>
    )

  let explanation = statusLook(record).explanation
  if (isPaid(record) && status === 'processing') {
    const time = formatCreatedAt(expected_publish_at)
    if (expected_publish_at && Date.parse(expected_publish_at) < openedAt)
      return (
        <p className="text-warning">{t('pi.publishTracking.statusTooltipProcessingOverdue', { time })}</p>
      )
    explanation = expected_publish_at
      ? t('pi.publishTracking.statusTooltipProcessingWithTime', { expectedTime: time })
      : t('pi.publishTracking.statusTooltipProcessingNoTime')
  }
  return <p className="text-secondary-foreground">{explanation}</p>
}
