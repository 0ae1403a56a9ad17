import { ChevronRight } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../kit/cn'
import { Pagination } from '../kit/pagination'
import { SkeletonRows } from '../kit/placeholders'
import type { Option } from '../kit/select'
import { Tab, TabPanel, Tabs, TabsList } from '../kit/tabs'
import { DataCard } from './widgets'

/** A card with tabs above one list. `onSelect` is also called for the tab that is already selected. */
export const TabbedCard = <T extends string | number>({
  label,
  options,
  value,
  onSelect,
  children,
}: {
  label: string
  options: readonly Option<T>[]
  value: T
  onSelect: (value: T) => void
  children: ReactNode
}) => (
  <DataCard aria-label={label}>
    <Tabs value={String(value)} activationMode="manual">
      <TabsList aria-label={label} className="px-5 pt-1">
        {options.map(option => (
          <Tab key={option.value} value={String(option.value)} onClick={() => onSelect(option.value)}>
            {option.label}
          </Tab>
        ))}
      </TabsList>
      <TabPanel value={String(value)} tabIndex={-1}>
        {children}
      </TabPanel>
    </Tabs>
  </DataCard>
)

/** Shows rows, a placeholder or the empty state. Hidden rows keep their space, so paging does not move the page. */
export const Rows = ({
  loading,
  empty,
  children,
}: {
  loading: boolean
  empty: ReactNode
  children: ReactNode[]
}) => (
  <div aria-busy={loading} className="grid grid-cols-1 *:col-start-1 *:row-start-1">
    {loading && <SkeletonRows rows={3} className="p-5" />}
    {children.length > 0 ? (
      <ul className={cn('divide-y divide-border', loading && 'invisible')}>{children}</ul>
    ) : (
      !loading && empty
    )}
  </div>
)

/** A row that opens its details. */
export const Row = ({ children, ...props }: ComponentProps<'button'>) => (
  <li>
    <button
      type="button"
      className="flex w-full items-center gap-3 px-5 py-2.5 text-left -outline-offset-2 transition-colors hover:bg-surface"
      {...props}
    >
      {children}
      <ChevronRight className="size-4 shrink-0 text-muted-foreground" />
    </button>
  </li>
)

export const ListPagination = (props: ComponentProps<typeof Pagination>) => (
  <Pagination className="border-t border-border px-5 py-3" {...props} />
)
