import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { MediaDuplicate } from '../../../../common/publish-records'
import { useStableCallback } from '../../../kit/use-stable-callback'
import { tracker } from '../../../usage/tracker'
import { articlePublishesApi } from '../../records/article-publishes-api'
import type { MediaSelectionWorkbenchProps } from '../checkout-payload'
import { type MediaFilters, NO_FILTERS } from './filters'
import { type MediaCatalogue, useMediaCatalogue } from './use-media-catalogue'
import { useMediaSelection } from './use-media-selection'

/** Joins the catalogue and the selection, leads to the checkout and records the usage events. */
export function useWorkbench(props: MediaSelectionWorkbenchProps) {
  const { brandId, docId, priceUpdates } = props
  const catalogue = useMediaCatalogue(brandId, docId)
  const selection = useMediaSelection()
  const [duplicates, setDuplicates] = useState<MediaDuplicate[]>([])
  const [isChecking, setIsChecking] = useState(false)
  useCatalogueEvents(brandId, catalogue)

  const syncItemPrices = useEffectEvent((prices: Record<string, string>) => {
    catalogue.syncItemPrices(prices)
    selection.syncItemPrices(prices)
  })
  useEffect(() => {
    if (priceUpdates) syncItemPrices(priceUpdates)
  }, [priceUpdates])

  const proceed = useStableCallback(() => {
    const { items, summary } = selection
    setDuplicates([])
    if (!items.length) return
    tracker.track('media_publish_submit', {
      brand_id: brandId,
      platform_count: new Set(items.map(item => item.industry)).size,
      media_count: items.length,
      total_price: Number(summary.total_amount) || 0,
    })
    const { filePath: file_path, articleTitle: title, articleContent: content } = props
    const article = { brand_id: brandId, doc_id: docId, file_path, title, content }
    props.onProceedToCheckout({ article, items, summary, created_at: new Date().toISOString() })
  })

  async function confirm() {
    setIsChecking(true)
    const mediaItems = selection.items.map(({ code, name }) => ({ code, name }))
    const found = await articlePublishesApi
      .checkMediaDuplicate({ brandId, docId, mediaItems })
      .catch(error => {
        console.error('[MediaWorkbench] The duplicate check failed, continuing without it:', error)
        return []
      })
    setIsChecking(false)
    if (found.length) setDuplicates(found)
    else proceed()
  }

  const resource_kind = catalogue.activeTab
  return {
    catalogue,
    selection,
    duplicates,
    dismissDuplicates: () => setDuplicates([]),
    isChecking,
    confirm,
    proceed,
    changeFilters(changes: Partial<MediaFilters>) {
      catalogue.setFilters(changes)
      const { aiPlatforms: platforms, fansNumCodes: codes } = changes
      if (platforms)
        tracker.track('workbench_filter_ai_platforms', {
          resource_kind,
          platforms_count: platforms.length,
          platforms,
        })
      if (codes) tracker.track('workbench_filter_fans', { fans_codes_count: codes.length, codes })
      if ('publishTimeTier' in changes)
        tracker.track('workbench_filter_duration', { resource_kind, tier: changes.publishTimeTier })
    },
    resetFilters() {
      catalogue.setFilters(NO_FILTERS)
      tracker.track('workbench_filter_reset', { resource_kind })
    },
  }
}

function useCatalogueEvents(brand_id: string, { loading, total, error }: MediaCatalogue) {
  const hasReportedOpening = useRef(false)
  useEffect(() => {
    if (loading || hasReportedOpening.current) return
    hasReportedOpening.current = true
    tracker.track('media_publish_dialog_open', { brand_id, media_count: total })
  }, [brand_id, loading, total])
  useEffect(() => {
    if (error) tracker.track('media_publish_load_failed', { brand_id, error_message: error })
  }, [brand_id, error])
}
