import { EllipsisVertical, Pencil, ReceiptText, Trash2 } from 'lucide-react'
import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useRef } from 'react'
import { isLocked, type PublishRecord } from '../../../common/publish-records'
import { cn } from '../../kit/cn'
import { formatCreatedAt, formatNumber } from '../../kit/format'
import { IconButton } from '../../kit/icon-button'
import { Menu, MenuContent, MenuItem, MenuTrigger } from '../../kit/menu'
import { text } from '../../texts'
import { EditLinkPanel } from './link-forms'
import type { RecordActions } from './record-actions'
import { getDisplayUrl, isPaid, mediumName, SOURCE_MARKS, truncateUrl } from './record-display'
import { StatusCard } from './status-card'

const t = text('workspace')

const HIGHLIGHT_MS = 2000

interface RowProps {
  record: PublishRecord
  actions: RecordActions
  isEditing: boolean
  onEditingChange(isEditing: boolean): void
  onDelete(): void
  isHighlighted: boolean
  onHighlightEnd(): void
}

export function RecordRow(props: RowProps) {
  const { record, actions, isEditing, onEditingChange, isHighlighted, onHighlightEnd } = props
  const row = useRef<HTMLLIElement>(null)
  const endHighlight = useEffectEvent(onHighlightEnd)
  useEffect(() => {
    if (!isHighlighted) return
    row.current?.scrollIntoView({ behavior: 'smooth', block: 'center' })
    const timer = setTimeout(() => endHighlight(), HIGHLIGHT_MS)
    return () => clearTimeout(timer)
  }, [isHighlighted])

  const url = getDisplayUrl(record)
  const mark = SOURCE_MARKS[isPaid(record) ? 'toumei' : 'direct']
  const link = {
    href: url,
    onClick(event: MouseEvent) {
      event.preventDefault()
      void actions.openArticle(record)
    },
  }

  return (
    <li
      ref={row}
      data-record-id={record.id}
      data-highlighted={isHighlighted || undefined}
      className="group relative py-3 pr-3 pl-5 transition-shadow data-highlighted:inset-ring-2 data-highlighted:inset-ring-primary"
    >
      <span className={cn('pointer-events-none absolute inset-x-0 top-0 h-full max-h-22', mark.color)}>
        <span className="absolute top-4 left-0 h-4 w-0.5 rounded-r-full bg-current" />
        {!isEditing && <mark.Icon aria-hidden className="absolute right-4 bottom-1.5 size-7 opacity-14" />}
        <span className="sr-only">{mark.label}</span>
      </span>
      <div className="flex h-6 items-center gap-2">
        <StatusCard record={record} actions={actions} />
        {url ? (
          <a {...link} title={record.title || url} className="truncate hover:text-primary hover:underline">
            {record.title || truncateUrl(url)}
          </a>
        ) : (
          <span title={t('pi.publishTracking.noUrlTitleTooltip')} className="truncate">
            {record.title || mediumName(record)}
          </span>
        )}
        <span
          title={mediumName(record)}
          className="ml-auto max-w-32 shrink-0 truncate pl-2 text-caption text-secondary-foreground"
        >
          {mediumName(record)}
        </span>
        <RowMenu {...props} />
      </div>
      {url && record.title && (
        <a
          {...link}
          title={url}
          className="mt-0.5 block w-fit max-w-[calc(100%-2.5rem)] truncate text-caption text-muted-foreground hover:text-primary hover:underline"
        >
          {truncateUrl(url)}
        </a>
      )}
      <dl className="mt-1 flex flex-wrap gap-x-4 pr-10 text-caption">
        <Figure label={t('pi.publishTracking.publishDate')}>{formatCreatedAt(record.publish_date)}</Figure>
        <Figure label={t('pi.publishTracking.referenceCount')}>
          <span className={cn(record.reference_count > 0 && 'font-semibold text-foreground')}>
            {formatNumber(record.reference_count)}
          </span>
        </Figure>
        <Figure label={t('pi.publishTracking.lastReferenced')}>
          {record.last_referenced_at
            ? formatCreatedAt(record.last_referenced_at)
            : t('pi.publishTracking.noReference')}
        </Figure>
      </dl>
      {isEditing && (
        <EditLinkPanel
          record={record}
          onSave={url => actions.saveUrl(record, url)}
          onClose={() => onEditingChange(false)}
        />
      )}
    </li>
  )
}

const Figure = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex gap-1.5 whitespace-nowrap">
    <dt className="text-muted-foreground">{label}</dt>
    <dd className="text-secondary-foreground">{children}</dd>
  </div>
)

function RowMenu({ record, actions, isEditing, onEditingChange, onDelete }: RowProps) {
  const orderId = isPaid(record) && record.order_id
  const isDeletionLocked = isLocked(record)
  return (
    <Menu modal={false}>
      <MenuTrigger
        render={
          <IconButton
            label={t('pi.publishTracking.moreActions')}
            size="icon-xs"
            className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100"
          >
            <EllipsisVertical className="size-4" />
          </IconButton>
        }
      />
      <MenuContent align="end" className="min-w-32">
        {orderId && (
          <MenuItem onSelect={() => actions.viewOrder(record, orderId)}>
            <ReceiptText />
            {t('pi.publishTracking.viewOrder')}
          </MenuItem>
        )}
        {!isPaid(record) && (
          <MenuItem onSelect={() => onEditingChange(!isEditing)}>
            <Pencil />
            {t('pi.publishTracking.edit')}
          </MenuItem>
        )}
        <div title={isDeletionLocked ? t('pi.publishTracking.deleteFulfillingDisabled') : undefined}>
          <MenuItem destructive disabled={isDeletionLocked} onSelect={onDelete}>
            <Trash2 />
            {t('pi.publishTracking.delete')}
          </MenuItem>
        </div>
      </MenuContent>
    </Menu>
  )
}
