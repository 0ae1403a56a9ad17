import { Plus, X } from 'lucide-react'
import type { PublishSortKey } from '../../../common/publish-records'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { SearchInput } from '../../kit/search-input'
import { type Option, Select } from '../../kit/select'
import { text } from '../../texts'
import { cancelControlProps } from './link-forms'
import { SOURCE_MARKS } from './record-display'
import type { RecordQueryControls, SourceFilter } from './use-record-query'

const t = text('workspace')

const SORT_OPTIONS: Option<PublishSortKey>[] = [
  { value: 'reference_count', label: t('pi.publishTracking.sortByReferenceCount') },
  { value: 'last_referenced_at', label: t('pi.publishTracking.sortByLastReferenced') },
  { value: 'created_at', label: t('pi.publishTracking.sortByCreatedAt') },
]

const SOURCE_OPTIONS: Option<SourceFilter>[] = [
  { value: 'all', label: t('pi.publishTracking.sourceAll') },
  ...(['direct', 'toumei'] as const).map(value => {
    const { Icon, color, label } = SOURCE_MARKS[value]
    return {
      value,
      label: (
        <span className="flex items-center gap-1.5">
          <Icon className={cn('size-3.5', color)} />
          {label}
        </span>
      ),
    }
  }),
]

export function ListHeader({
  controls,
  showSearch,
  showSourceFilter,
  showSort,
  isAdding,
  onAddingChange,
}: {
  controls: RecordQueryControls
  showSearch: boolean
  showSourceFilter: boolean
  showSort: boolean
  isAdding: boolean
  onAddingChange(isAdding: boolean): void
}) {
  const { query, narrow } = controls
  return (
    <div className="flex min-h-12 flex-wrap items-center gap-2 px-5 py-2.5">
      <h3 className="mr-auto font-semibold">{t('pi.publishTracking.title')}</h3>
      {/* In a narrow panel the filters get a line of their own below the title and the add button. */}
      <div className="flex gap-2 @max-3xl:order-last @max-3xl:w-full">
        {showSearch && <SearchBox {...controls} />}
        {showSourceFilter && (
          <Select
            aria-label="来源"
            className="shrink-0"
            options={SOURCE_OPTIONS}
            value={query.source}
            onValueChange={source => narrow({ source })}
          />
        )}
        {showSort && (
          <Select
            aria-label="排序"
            className="shrink-0"
            options={SORT_OPTIONS}
            value={query.sortBy}
            onValueChange={sortBy => narrow({ sortBy })}
          />
        )}
      </div>
      <Button
        variant="outline"
        size="sm"
        className={cn('text-body-sm', query.source === 'toumei' && 'invisible @3xl:hidden')}
        onClick={() => onAddingChange(!isAdding)}
        {...cancelControlProps}
      >
        {isAdding ? <X /> : <Plus />}
        {t(isAdding ? 'pi.publishTracking.cancel' : 'pi.publishTracking.add')}
      </Button>
    </div>
  )
}

const SearchBox = ({ searchText, setSearchText, searchNow }: RecordQueryControls) => (
  <SearchInput
    className="grow @3xl:w-56"
    placeholder={t('pi.publishTracking.searchPlaceholder')}
    value={searchText}
    onChange={event => setSearchText(event.target.value)}
    onKeyDown={event => {
      if (event.key === 'Enter' && !event.nativeEvent.isComposing) searchNow(searchText)
    }}
    onClear={() => searchNow('')}
  />
)
