import { RefreshCw } from 'lucide-react'
import { type MouseEvent, useEffect, useRef, useState } from 'react'
import { isInFulfillment, type PublishRecord } from '../../../common/publish-records'
import { Badge } from '../../kit/badge'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { formatCreatedAt } from '../../kit/format'
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover'
import { text } from '../../texts'
import type { RecordActions } from './record-actions'
import { displayStatus, isPaid, isRefusedPlacement, mediumName, STATUS_LOOKS } from './record-display'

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
  const card = useHoverCard()
  const [isChanging, setChanging] = useState(false)
  const [isRefreshing, setRefreshing] = useState(false)
  const { tone, label } = STATUS_LOOKS[displayStatus(record)]
  const badge = <Badge tone={tone}>{label}</Badge>

  return (
    <Popover {...card.root}>
      <PopoverTrigger
        render={
          <button type="button" className="flex shrink-0 rounded-chip" {...card.trigger}>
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
        {isInFulfillment(record) && record.order_id && (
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

  let explanation = STATUS_LOOKS[displayStatus(record)].explanation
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

/** Returns the props of a popover that also opens on hover. Only a card opened by keyboard moves the focus. */
function useHoverCard() {
  const [open, setOpen] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isOpenedByPointer = useRef(false)
  useEffect(() => () => clearTimeout(timer.current), [])

  function show(next: boolean, delayMs = 0) {
    clearTimeout(timer.current)
    if (delayMs) timer.current = setTimeout(setOpen, delayMs, next)
    else setOpen(next)
  }
  const hover = {
    onPointerEnter() {
      if (!open) isOpenedByPointer.current = true
      show(true, OPEN_DELAY_MS)
    },
    onPointerLeave: () => show(false, CLOSE_DELAY_MS),
  }
  const keepFocus = (event: Event) => {
    if (isOpenedByPointer.current) event.preventDefault()
  }
  return {
    close: () => show(false),
    root: { open, onOpenChange: (next: boolean) => show(next) },
    trigger: {
      ...hover,
      // A click usually comes after the hover has opened the card, so it must not toggle.
      onClick(event: MouseEvent) {
        event.preventDefault()
        isOpenedByPointer.current = event.detail > 0
        show(true)
      },
    },
    content: { ...hover, onOpenAutoFocus: keepFocus, onCloseAutoFocus: keepFocus },
  }
}
