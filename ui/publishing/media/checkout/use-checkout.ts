import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { toast } from 'sonner'
import { useStore } from 'zustand'
import { useStableCallback } from '../../../kit/use-stable-callback'
import { text } from '../../../texts'
import { articlePublishesApi } from '../../records/article-publishes-api'
import { publishRecordsKey } from '../../records/use-publish-records'
import type { CheckoutPayload, PublishCheckoutProps } from '../checkout-payload'
import { mediaDeliveryApi } from '../media-delivery-api'
import { PAYMENT_UNCONFIRMED, PaymentController } from './payment-controller'
import type { PaymentSuccessContext } from './payment-records'

const t = text('workspace')

export type Checkout = ReturnType<typeof useCheckout>

export function useCheckout({ checkoutPayload, onBackToSelection, onPaymentSuccess }: PublishCheckoutProps) {
  const client = useQueryClient()
  const preview = usePreview(checkoutPayload.article)
  const [submitted, setSubmitted] = useState<PaymentSuccessContext>()
  const [isLeaveAsked, setIsLeaveAsked] = useState(false)
  const isShown = useRef(false)

  // Runs to its end even if the dialog has closed in the meantime.
  const submit = useStableCallback(async (context: PaymentSuccessContext) => {
    await recordOrder(context)
    // The workbench is replaced first, because the dialog that opens last is the one that gets the keyboard.
    flushSync(onPaymentSuccess)
    setSubmitted(context)
    if (!isShown.current) toast.success(t('pi.publishTracking.submittedTitle'))
    void client.invalidateQueries({ queryKey: publishRecordsKey(context.article.brand_id) })
    articlePublishesApi
      .syncOrders({ orderId: context.order_id })
      .catch(error => console.warn('[Checkout] The new order could not be synced:', error))
  })

  const [controller] = useState(() => new PaymentController(checkoutPayload, submit))
  const payment = useStore(controller.store)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
      void controller.release()
    }
  }, [controller])

  async function leave() {
    const isPaid = await controller.leave()
    setIsLeaveAsked(false)
    if (isPaid) return
    const [title, description] = PAYMENT_UNCONFIRMED
    if (controller.hasOpenCodes) toast.warning(title, { description, duration: 15_000 })
    onBackToSelection(payment.currentPayload)
  }

  return {
    payment,
    preview,
    submitted,
    isLeaveAsked: isLeaveAsked && payment.status !== 'payment_success',
    accept() {
      if (preview.url) void controller.start(preview.url)
    },
    withdraw: () => controller.withdraw(),
    goBack: () => (payment.activeTransaction ? setIsLeaveAsked(true) : void leave()),
    stay: () => setIsLeaveAsked(false),
    leave,
  }
}

function usePreview({ brand_id, title, content }: CheckoutPayload['article']) {
  const { data, isPending, isFetching, refetch } = useQuery({
    // The article cannot change while the checkout is open.
    queryKey: ['media-preview', brand_id, useId()],
    queryFn: () => mediaDeliveryApi.createPreview(title, content),
  })
  return { url: data?.preview_url, isLoading: isPending || isFetching, retry: () => void refetch() }
}

async function recordOrder(context: PaymentSuccessContext) {
  for (const attempt of [1, 2])
    try {
      return void (await mediaDeliveryApi.initFulfillment(context))
    } catch (error) {
      console.error(`[Checkout] Attempt ${attempt} to create the publish records failed:`, error)
    }
  toast.error(t('pi.publishTracking.initFailedNotice'))
}
