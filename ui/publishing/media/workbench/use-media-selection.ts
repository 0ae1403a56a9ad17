import { useState } from 'react'
import { toast } from 'sonner'
import { detailOf, industryOf, type MediaPlatformItem } from '../../../../common/media-delivery'
import { calculateTotalAmount } from '../../../../common/money'
import { text } from '../../../texts'
import { type CheckoutItem, withPrices } from '../checkout-payload'
import { calculatePublishDurationSummary } from '../publish-duration'

const t = text('workspace')

export const MAX_SELECTION = 10

function toCheckoutItem(medium: MediaPlatformItem): CheckoutItem {
  const { code, resource_kind, name, price } = medium
  const isNews = resource_kind === 'news'
  return {
    code,
    resource_kind,
    name,
    price: String(price ?? ''),
    industry: industryOf(medium),
    platform: (!isNews && medium.self_media_detail?.platform) || undefined,
    avg_publish_time_seconds: Number(detailOf(medium)?.avg_publish_time_seconds) || 0,
    publication_time_label: (isNews && medium.news_detail?.publication_time_label) || undefined,
    raw_detail: detailOf(medium),
  }
}

/** The chosen media, which stay through all tabs, filters and pages. */
export function useMediaSelection() {
  const [items, setItems] = useState<CheckoutItem[]>([])
  const has = (code: string) => items.some(item => item.code === code)
  const remove = (code: string) => setItems(items.filter(item => item.code !== code))
  return {
    items,
    summary: {
      total_count: items.length,
      total_amount: calculateTotalAmount(items),
      ...calculatePublishDurationSummary(items),
    },
    has,
    remove,
    clear: () => setItems([]),
    toggle(medium: MediaPlatformItem) {
      if (has(medium.code)) remove(medium.code)
      else if (items.length < MAX_SELECTION) setItems([...items, toCheckoutItem(medium)])
      else
        toast.warning(t('mediaDelivery.maxSelectionReached', { count: MAX_SELECTION }), {
          id: 'max-selection-reached',
        })
    },
    syncItemPrices: (prices: Record<string, string>) => setItems(withPrices(items, prices)),
  }
}

export type MediaSelection = ReturnType<typeof useMediaSelection>
