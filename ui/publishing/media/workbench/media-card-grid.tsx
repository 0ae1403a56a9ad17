import { Clock, Inbox } from 'lucide-react'
import { Button } from '../../../kit/button'
import { Pagination } from '../../../kit/pagination'
import { EmptyState, ErrorState } from '../../../kit/placeholders'
import { text } from '../../../texts'
import { DEFAULT_PAGE_SIZE, hasActiveFilters } from './filters'
import { MediaCard, type MediaCardActions, MediaCardPlaceholder } from './media-card'
import type { MediaCatalogue } from './use-media-catalogue'

const t = text('workspace')
const RATE_LIMIT = /频率|频繁|超限|rate limit/i

interface Props extends MediaCardActions {
  catalogue: MediaCatalogue
  isSelected(code: string): boolean
  onResetFilters(): void
}

export function MediaCardGrid({ catalogue, isSelected, onResetFilters, ...actions }: Props) {
  const { items, loading, error, filters, pinnedCodes, mediaPublishCounts } = catalogue
  if (error) return <LoadFailure error={error} onRetry={catalogue.refetch} />
  if (!loading && !items.length)
    return (
      <EmptyState
        className="flex-1"
        icon={<Inbox />}
        title={t('mediaDelivery.grid.emptyTitle')}
        hint={t('mediaDelivery.grid.emptyDesc')}
        action={
          hasActiveFilters(filters) && (
            <Button variant="outline" size="sm" onClick={onResetFilters}>
              {t('mediaDelivery.grid.resetFilters')}
            </Button>
          )
        }
      />
    )

  return (
    <>
      <ul
        aria-label="媒体列表"
        aria-busy={loading}
        className="grid min-h-0 flex-1 auto-rows-max gap-4 overflow-y-auto pt-1 pr-3.5 pb-4 pl-6 [scrollbar-gutter:stable] @4xl:grid-cols-2 @7xl:grid-cols-3 @[100rem]:grid-cols-4"
      >
        {loading
          ? Array.from({ length: 8 }, (_, place) => <MediaCardPlaceholder key={place} />)
          : items.map(item => (
              <MediaCard
                key={item.code}
                item={item}
                isSelected={isSelected(item.code)}
                isPinned={pinnedCodes.includes(item.code) || !!item.is_pinned}
                publishCount={mediaPublishCounts[item.code] ?? 0}
                {...actions}
              />
            ))}
      </ul>
      <div className="h-12 shrink-0 border-t border-border px-6">
        <Pagination
          className="h-full"
          current={filters.pageNum}
          total={catalogue.total}
          pageSize={DEFAULT_PAGE_SIZE}
          onChange={catalogue.setPageNum}
          showTotal={total => t('mediaDelivery.pagination.total', { total })}
          showJumper
        />
      </div>
    </>
  )
}

function LoadFailure({ error, onRetry }: { error: string; onRetry(): void }) {
  const message = RATE_LIMIT.test(error)
    ? {
        icon: <Clock className="text-warning" />,
        title: t('mediaDelivery.grid.rateLimitTitle'),
        hint: t('mediaDelivery.grid.rateLimitDesc'),
      }
    : { title: t('mediaDelivery.grid.errorTitle'), hint: error }
  return (
    <div className="grid flex-1 place-items-center">
      <ErrorState {...message} retryLabel={t('mediaDelivery.grid.retryBtn')} onRetry={onRetry} />
    </div>
  )
}
