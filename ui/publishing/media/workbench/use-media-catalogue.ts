import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useId, useState } from 'react'
import type { MediaKind } from '../../../../common/media-delivery'
import { text } from '../../../texts'
import { articlePublishesApi } from '../../records/article-publishes-api'
import { withPrices } from '../checkout-payload'
import { mediaDeliveryApi } from '../media-delivery-api'
import { type MediaFilters, NO_FILTERS, toCatalogueQuery } from './filters'
import { useBrandPreferences } from './use-brand-preferences'

const t = text('workspace')

type TabChoices = Partial<MediaFilters & { pageNum: number }>

/** The catalogue page of the active tab. Each tab keeps its own filters and page number. */
export function useMediaCatalogue(brandId: string, docId: string) {
  const client = useQueryClient()
  const preferences = useBrandPreferences(brandId)
  const [activeTab, switchTab] = useState<MediaKind>('news')
  const [choices, setChoices] = useState<Record<MediaKind, TabChoices>>({ news: {}, self_media: {} })
  const choose = (changes: TabChoices) =>
    setChoices(before => ({ ...before, [activeTab]: { ...before[activeTab], ...changes } }))

  const industries = preferences.industries[activeTab]
  const filters = {
    ...NO_FILTERS,
    selectedIndustries: industries.preselected,
    pageNum: 1,
    ...choices[activeTab],
  }
  const query = toCatalogueQuery(activeTab, filters, preferences)
  // The id keeps a workbench that replaces this one from starting with this one's page.
  const queryKey = ['media-catalogue', brandId, useId(), query]
  const page = useQuery({
    queryKey,
    queryFn: () => mediaDeliveryApi.getPlatforms(query),
    enabled: preferences.isReady,
  })
  const loading = page.isPending || page.isFetching
  const items = page.data?.items ?? []

  const mediaCodes = items.map(item => item.code)
  const counts = useQuery({
    queryKey: ['media-counts', brandId, docId, mediaCodes, page.dataUpdatedAt],
    queryFn: () => articlePublishesApi.batchGetMediaCounts({ brandId, docId, mediaCodes }),
    enabled: !!brandId && !!docId && items.length > 0,
  })

  return {
    activeTab,
    switchTab,
    industries,
    filters,
    setFilters: (changes: Partial<MediaFilters>) => choose({ ...changes, pageNum: 1 }),
    setPageNum: (pageNum: number) => choose({ pageNum }),
    items,
    total: page.data?.total ?? 0,
    loading,
    error: page.error && !loading ? page.error.message || t('mediaDelivery.networkError') : undefined,
    refetch: () => void page.refetch(),
    mediaPublishCounts: counts.data ?? {},
    pinnedCodes: preferences.pinnedCodes,
    togglePin: (code: string) =>
      preferences.togglePin(code, filters.pageNum > 1 ? () => choose({ pageNum: 1 }) : undefined),
    /** Applies to the page that is shown. Any other page is loaded anew and has the current prices. */
    syncItemPrices(prices: Record<string, string>) {
      const repriced = page.data && { ...page.data, items: withPrices(items, prices) }
      client.setQueryData(queryKey, repriced, { updatedAt: page.dataUpdatedAt })
    },
  }
}

export type MediaCatalogue = ReturnType<typeof useMediaCatalogue>
