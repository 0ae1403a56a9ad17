// What the publish flow, the media workbench and the checkout dialog pass to each other.

/** A selected medium. Prices are decimal texts in yuan. */
export interface CheckoutItem {
  code: string
  resource_kind: 'news' | 'self_media'
  name: string
  price: string
  industry: string
  platform?: string
  avg_publish_time_seconds: number
  publication_time_label?: string
  raw_detail?: Record<string, unknown>
}

export interface CheckoutPayload {
  article: { brand_id: string; doc_id: string; file_path: string; title: string; content: string }
  items: CheckoutItem[]
  summary: {
    total_count: number
    total_amount: string
    min_publish_time_seconds: number
    max_publish_time_seconds: number
    estimated_duration_text: string
  }
  created_at: string
}

export interface MediaSelectionWorkbenchProps {
  open: boolean
  onClose(): void
  brandId: string
  docId: string
  filePath: string
  articleTitle: string
  articleContent: string
  onProceedToCheckout(payload: CheckoutPayload): void
  /** Prices by medium code. Every return from the checkout brings a new object. */
  priceUpdates?: Record<string, string>
}

export interface PublishCheckoutProps {
  open: boolean
  /** Closes the whole publish flow. */
  onClose(): void
  checkoutPayload: CheckoutPayload
  onBackToSelection(payload: CheckoutPayload): void
  onPaymentSuccess(): void
}

/** Gives each item the price that its code maps to, if there is one. */
export const withPrices = <Item extends { code: string; price: string }>(
  items: readonly Item[],
  prices: Record<string, string | undefined>,
) => items.map(item => ({ ...item, price: prices[item.code] || item.price }))
