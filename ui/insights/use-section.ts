import { type UseQueryOptions, useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { PageNumbers } from '../../common/insights'
import type { InsightFilter } from './use-insight-filter'

/** The data of one section of a dashboard. */
export interface Section<T> {
  /** The last successful reply. It stays while the next one loads, and when that fails. */
  data: T | undefined
  loading: boolean
}

export function useSection<T>(options: UseQueryOptions<T>) {
  const query = useQuery(options)
  const [kept, setKept] = useState(query.data)
  if (query.data !== undefined && query.data !== kept) setKept(query.data)
  return { data: query.data ?? kept, loading: query.isFetching, refreshing: query.isRefetching }
}

/** Loads a section whose request is just the filter. */
export const useFilteredSection = <T>(
  area: string,
  filter: InsightFilter,
  load: (filter: InsightFilter) => Promise<T>,
) => useSection({ queryKey: [area, filter.brandId, filter], queryFn: () => load(filter) })

/** State that returns to its initial value whenever the filter changes. */
export function useStatePerFilter<T>(filter: InsightFilter, initial: T) {
  const [value, setValue] = useState(initial)
  const [owner, setOwner] = useState(filter)
  if (owner !== filter) {
    setOwner(filter)
    setValue(initial)
  }
  return [owner === filter ? value : initial, setValue] as const
}

/**
 * The requested page of a list. `page` belongs in the query key: it differs after every `showPage`, so asking for
 * the same page again, for example after a failure, sends a new request.
 */
export function usePage(filter: InsightFilter) {
  const [page, setPage] = useStatePerFilter(filter, { pageNo: 1, attempt: 0 })
  const showPage = (pageNo: number) => setPage(({ attempt }) => ({ pageNo, attempt: attempt + 1 }))
  return [page, showPage] as const
}

/**
 * Shows the last page when the present one no longer exists. Rows leave a list while it is shown, for example when they
 * are deleted or when their analysis ends.
 */
export function leaveMissingPage(
  page: number,
  total: number,
  pageSize: number,
  showPage: (page: number) => void,
) {
  const lastPage = Math.max(1, Math.ceil(total / pageSize))
  if (page > lastPage) showPage(lastPage)
}

const PAGE_SIZE = 10

export interface Paging {
  current: number
  pageSize: number
  total: number
}

export interface PagedSection<T> extends Section<T> {
  paging: Paging
  showPage(pageNo: number): void
}

/** Loads a list ten rows at a time. A change of the filter returns to the first page. */
export function usePagedSection<T extends { page_info: PageNumbers & { total: number } }>(
  area: string,
  filter: InsightFilter,
  load: (page: PageNumbers) => Promise<T>,
  {
    variant,
    refreshInterval,
  }: {
    /** What the list depends on besides the filter. */
    variant?: string
    /** Returns the time in milliseconds after which this reply is refreshed without a placeholder, or false. */
    refreshInterval?: (reply: T) => number | false
  } = {},
): PagedSection<T> {
  const [page, showPage] = usePage(filter)
  const { data, loading, refreshing } = useSection({
    queryKey: [area, filter.brandId, filter, variant, page],
    queryFn: () => load({ pageNo: page.pageNo, pageSize: PAGE_SIZE }),
    refetchInterval: ({ state }) => state.data && refreshInterval?.(state.data),
  })
  const total = data?.page_info.total ?? 0
  if (data?.page_info.pageNo === page.pageNo) leaveMissingPage(page.pageNo, total, PAGE_SIZE, showPage)
  // After a failure the previous rows are still shown, and so is their page number.
  const current = loading || !data ? page.pageNo : data.page_info.pageNo
  return {
    data,
    loading: loading && !refreshing,
    paging: { current, pageSize: PAGE_SIZE, total },
    showPage,
  }
}
