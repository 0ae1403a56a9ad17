import { ArrowRight, ChevronLeft, ChevronRight, Clock, ShoppingCart, Trash2, X } from 'lucide-react'
import { useState } from 'react'
import { Badge } from '../../../kit/badge'
import { Button } from '../../../kit/button'
import { IconButton } from '../../../kit/icon-button'
import { EmptyState } from '../../../kit/placeholders'
import { Hint } from '../../../kit/tooltip'
import { text } from '../../../texts'
import type { CheckoutItem } from '../checkout-payload'
import { MAX_SELECTION, type MediaSelection } from './use-media-selection'

const t = text('workspace')

export function SelectedMediaSidebar({
  selection,
  isChecking,
  onConfirm,
}: {
  selection: MediaSelection
  isChecking: boolean
  onConfirm(): void
}) {
  const { items, summary } = selection
  const hasItems = items.length > 0
  // Only the user changes its width, so that no card moves when it is clicked.
  const [isExpanded, setIsExpanded] = useState(true)
  if (!isExpanded) return <CollapsedStrip {...summary} onExpand={() => setIsExpanded(true)} />

  return (
    <aside
      aria-label={t('mediaDelivery.sidebar.title')}
      className="flex w-72 shrink-0 flex-col border-l border-border bg-surface"
    >
      <div className="flex h-13 shrink-0 items-center gap-2 pr-3 pl-5">
        <ShoppingCart className="size-4 text-secondary-foreground" />
        <h3 className="text-body font-semibold">{t('mediaDelivery.sidebar.title')}</h3>
        <Badge tone="primary" className="mr-auto">
          {items.length}/{MAX_SELECTION}
        </Badge>
        {hasItems && (
          <Button variant="ghost" size="xs" onClick={selection.clear}>
            <Trash2 />
            {t('mediaDelivery.sidebar.clear')}
          </Button>
        )}
        <IconButton
          label={t('mediaDelivery.sidebar.collapseTip', '收起侧边栏')}
          className="-ml-1"
          onClick={() => setIsExpanded(false)}
        >
          <ChevronRight />
        </IconButton>
      </div>

      {hasItems ? (
        <ul className="min-h-0 flex-1 overflow-y-auto px-5">
          {items.map(item => (
            <SelectedRow key={item.code} item={item} onRemove={() => selection.remove(item.code)} />
          ))}
        </ul>
      ) : (
        <EmptyState
          className="flex-1 text-muted-foreground"
          icon={<ShoppingCart />}
          title={t('mediaDelivery.sidebar.emptyTip')}
        />
      )}

      <div className="mx-5 flex shrink-0 flex-col gap-2 border-t border-border pt-4 pb-5 text-body-sm">
        <p className="flex items-center gap-1.5">
          <Clock className="size-3.5 text-muted-foreground" />
          <span className="flex-1 text-muted-foreground">{t('mediaDelivery.sidebar.estimatedDuration')}</span>
          {summary.estimated_duration_text}
        </p>
        <p className="flex items-center justify-between">
          <span className="text-muted-foreground">{t('mediaDelivery.sidebar.totalAmount')}</span>
          <span className="text-display">¥{summary.total_amount}</span>
        </p>
        <Button size="lg" className="mt-1" disabled={!hasItems} busy={isChecking} onClick={onConfirm}>
          {t('mediaDelivery.sidebar.confirmPublish')}
          <ArrowRight />
        </Button>
      </div>
    </aside>
  )
}

const SelectedRow = ({ item, onRemove }: { item: CheckoutItem; onRemove(): void }) => (
  <li className="flex h-15 items-center gap-2 border-t border-border">
    <div className="min-w-0 flex-1">
      <p title={item.name} className="truncate text-body">
        {item.name}
      </p>
      <p className="flex gap-1 overflow-hidden">
        <Badge>{item.industry || (item.resource_kind === 'news' ? '新闻' : '自媒体')}</Badge>
        {item.platform && <Badge>{item.platform}</Badge>}
      </p>
    </div>
    <span className="text-body">¥ {item.price}</span>
    <IconButton
      label={t('mediaDelivery.sidebar.removeTip')}
      size="icon-xs"
      className="-mr-1"
      onClick={onRemove}
    >
      <X className="size-3.5" />
    </IconButton>
  </li>
)

function CollapsedStrip({
  total_count,
  total_amount,
  onExpand,
}: MediaSelection['summary'] & { onExpand(): void }) {
  const label = t('mediaDelivery.sidebar.expandTip', '点击展开已选媒体购物车')
  return (
    <Hint text={label} side="left">
      <button
        type="button"
        aria-label={label}
        className="flex w-12 shrink-0 flex-col items-center gap-3 border-l border-border bg-surface pt-4.5 text-secondary-foreground -outline-offset-2 transition-colors hover:bg-elevated"
        onClick={onExpand}
      >
        <ChevronLeft className="size-3.5" />
        <ShoppingCart className="size-4" />
        {total_count > 0 && (
          <>
            <Badge tone="primary">{total_count}</Badge>
            <span className="text-body font-semibold text-foreground [writing-mode:vertical-rl]">
              ¥{total_amount}
            </span>
          </>
        )}
      </button>
    </Hint>
  )
}
