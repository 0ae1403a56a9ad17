import { Check, Flame, History, Info, Pin, Plus } from 'lucide-react'
import { type MouseEvent, memo } from 'react'
import type { MediaPlatformItem } from '../../../../common/media-delivery'
import { Badge } from '../../../kit/badge'
import { Button } from '../../../kit/button'
import { cn } from '../../../kit/cn'
import { oncePerDoubleClick } from '../../../kit/double-click'
import { IconButton } from '../../../kit/icon-button'
import { Skeleton } from '../../../kit/placeholders'
import { Hint } from '../../../kit/tooltip'
import { text } from '../../../texts'
import { AiPlatformMarks } from './ai-platform-marks'
import { cardFacts } from './media-facts'

const t = text('workspace')
const frameStyles = 'flex h-40 flex-col rounded-card border border-border px-4 pt-3 pb-3'

export interface MediaCardActions {
  onToggleSelect(medium: MediaPlatformItem): void
  onTogglePin(code: string): void
  onOpenDetail(medium: MediaPlatformItem): void
  onOpenPublishRecords(medium: MediaPlatformItem): void
}

export const MediaCard = memo(function MediaCard({
  item,
  isSelected,
  isPinned,
  publishCount,
  ...actions
}: MediaCardActions & {
  item: MediaPlatformItem
  isSelected: boolean
  isPinned: boolean
  publishCount: number
}) {
  const openDetailUnlessButton = ({ target }: MouseEvent) => {
    if (!(target as Element).closest('button')) actions.onOpenDetail(item)
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the detail button does the same for the keyboard
    <li
      aria-label={item.name}
      className={cn(
        frameStyles,
        'cursor-pointer transition-colors',
        isSelected ? 'border-primary bg-primary-soft/50' : 'hover:border-border-strong',
      )}
      onClick={openDetailUnlessButton}
    >
      <div className="flex items-center gap-2">
        <h3 title={item.name} className="truncate text-[15px] leading-6 font-semibold">
          {item.name}
        </h3>
        {item.is_source_recommended && (
          <Hint text={t('mediaDelivery.card.aiSourceTip')}>
            <Badge tone="warning">
              <Flame />
              {t('mediaDelivery.card.aiSource')}
            </Badge>
          </Hint>
        )}
        {publishCount > 0 && (
          <Hint text={t('mediaDelivery.card.viewHistoryRecordsTip')}>
            <button
              type="button"
              className="flex rounded-chip"
              onClick={() => actions.onOpenPublishRecords(item)}
            >
              <Badge className="hover:text-foreground">
                <History />
                {t('mediaDelivery.card.publishedCount', { count: publishCount })}
              </Badge>
            </button>
          </Hint>
        )}
        <IconButton
          label={t(isPinned ? 'mediaDelivery.card.unpinTip' : 'mediaDelivery.card.pinTip')}
          size="icon-xs"
          className="-mr-1 ml-auto"
          onClick={() => actions.onTogglePin(item.code)}
        >
          <Pin className={cn('size-4', isPinned && 'fill-current text-warning')} />
        </IconButton>
      </div>

      <div className="mt-1.5 grid grid-cols-2 gap-x-3 gap-y-0.5 text-body-sm">
        {cardFacts(item).map(([label, value]) => (
          <p key={label} title={value} className="truncate">
            <span className="text-muted-foreground">{label}</span>
            {value}
          </p>
        ))}
        <p className="col-span-2 flex items-center gap-1">
          <span className="text-muted-foreground">{t('mediaDelivery.card.aiRank')}</span>
          <AiPlatformMarks medium={item} emptyText={t('mediaDelivery.card.noPlatform')} />
        </p>
      </div>

      <div className="mt-auto flex items-center gap-1.5">
        <span className="flex-1 text-display-sm">¥{item.price}</span>
        <IconButton label={t('mediaDelivery.card.detailTip')} onClick={() => actions.onOpenDetail(item)}>
          <Info className="size-4" />
        </IconButton>
        <Button
          size="sm"
          variant={isSelected ? 'default' : 'outline'}
          aria-pressed={isSelected}
          onClick={oncePerDoubleClick(() => actions.onToggleSelect(item))}
        >
          {isSelected ? <Check /> : <Plus />}
          {t(isSelected ? 'mediaDelivery.card.selected' : 'mediaDelivery.card.select')}
        </Button>
      </div>
    </li>
  )
})

export const MediaCardPlaceholder = () => (
  <li aria-hidden className={cn(frameStyles, 'gap-3 pt-4 motion-safe:animate-pulse')}>
    <Skeleton className="h-4 w-2/5" />
    <Skeleton className="w-4/5" />
    <Skeleton className="w-3/4" />
    <Skeleton className="w-1/2" />
    <Skeleton className="mt-auto mb-1 h-5 w-1/4" />
  </li>
)
