import { CircleCheck, Clock, RefreshCw } from 'lucide-react'
import { useId, useState } from 'react'
import { webSiteUrl } from '../../../bridge'
import { Badge } from '../../../kit/badge'
import { Button } from '../../../kit/button'
import { Checkbox } from '../../../kit/checkbox'
import { IconButton } from '../../../kit/icon-button'
import { Spinner } from '../../../kit/spinner'
import { text } from '../../../texts'
import { CodeVeil, LoadingVeil } from './code-veil'
import { PaymentFrame } from './payment-frame'
import type { Checkout } from './use-checkout'

const t = text('workspace')

const MEDIA_DELIVERY_TERMS_URL = webSiteUrl('/media-delivery-terms')

const formatCountdown = (seconds: number) =>
  [Math.floor(seconds / 60), seconds % 60].map(part => String(part).padStart(2, '0')).join(':')

/** The payment code or the veil in its place, the remaining time and the agreement. */
export function CheckoutPaymentCard({
  payment: { status, activeTransaction, remainingSeconds },
  preview,
  accept,
  withdraw,
}: Pick<Checkout, 'payment' | 'preview' | 'accept' | 'withdraw'>) {
  const checkboxId = useId()
  const [reloads, setReloads] = useState(0)
  const reload = () => setReloads(reloads + 1)
  const isAgreed = !['ready_agreement_pending', 'price_changed_pending', 'order_error'].includes(status)
  const isBusy = status === 'creating_order' || status === 'closing_payment' || status === 'payment_success'
  return (
    <div className="flex flex-col items-center gap-3 border-l border-border bg-surface px-10 py-5 dark:bg-card">
      <h3 className="text-body font-semibold">{t('mediaDelivery.checkout.alipayTitle')}</h3>
      <div className="relative size-55 shrink-0 overflow-hidden rounded-card border border-border bg-card">
        {!isAgreed && (
          <CodeVeil>
            <strong className="text-body font-semibold">
              {t('mediaDelivery.checkout.agreementOverlayTitle')}
            </strong>
            <Button disabled={!preview.url} onClick={accept}>
              {t('mediaDelivery.checkout.agreementOverlayBtn')}
            </Button>
            <span className="-mx-2 -mb-7 h-4.5 text-caption text-warning">
              {!preview.url &&
                t(
                  preview.isLoading
                    ? 'mediaDelivery.checkout.previewGenerating'
                    : 'mediaDelivery.checkout.previewGenerateFailed',
                )}
            </span>
          </CodeVeil>
        )}
        {status === 'creating_order' && <LoadingVeil />}
        {status === 'closing_payment' && (
          <CodeVeil>
            <Spinner className="size-5 text-primary" />
            {t('mediaDelivery.checkout.closingOrder')}
          </CodeVeil>
        )}
        {status === 'payment_success' && (
          <CodeVeil>
            <CircleCheck className="size-8 text-success" />
            <strong className="text-body font-semibold">{t('mediaDelivery.checkout.paymentSuccess')}</strong>
          </CodeVeil>
        )}
        {activeTransaction && (
          <PaymentFrame
            key={`${activeTransaction.payment_id} ${reloads}`}
            providerHtml={activeTransaction.iframe_payment_html ?? ''}
            onRetryLoad={reload}
          />
        )}
        {status === 'payment_timeout' && (
          <CodeVeil>
            {t('mediaDelivery.checkout.qrCodeTimeout')}
            <Button size="sm" onClick={accept}>
              {t('mediaDelivery.checkout.recreateQrCode')}
            </Button>
          </CodeVeil>
        )}
      </div>
      <div className="flex h-6 gap-1">
        {activeTransaction && (
          <>
            <Badge role="timer" tone="warning" className="h-6 px-2.5 text-body-sm font-semibold">
              <Clock />
              {formatCountdown(remainingSeconds)}
            </Badge>
            {/* An error page in a frame of another origin cannot be detected, so reloading is always offered. */}
            <IconButton label="刷新二维码" size="icon-xs" onClick={reload}>
              <RefreshCw />
            </IconButton>
          </>
        )}
      </div>
      <div className="flex gap-2 text-caption">
        <Checkbox
          id={checkboxId}
          className="mt-px"
          checked={isAgreed}
          disabled={isBusy || !preview.url}
          onCheckedChange={checked => (checked ? accept() : withdraw())}
        />
        <label htmlFor={checkboxId}>
          {t('mediaDelivery.checkout.agreementLabel')}{' '}
          <a
            href={MEDIA_DELIVERY_TERMS_URL}
            target="_blank"
            rel="noreferrer"
            className="text-primary hover:underline"
          >
            {t('mediaDelivery.checkout.agreementLink')}
          </a>
        </label>
      </div>
    </div>
  )
}
