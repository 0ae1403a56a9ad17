import { ArrowUpRight, ShieldCheck } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../../kit/button'
import { cn } from '../../../kit/cn'
import { text } from '../../../texts'
import { openMediaDeliveryOrders } from '../../../workspace/media-delivery-links'
import type { Checkout } from './use-checkout'

const t = text('workspace')

export function OrderSummary({ payment, preview }: Pick<Checkout, 'payment' | 'preview'>) {
  const { currentPayload, repricedCodes, errorMessage, isOrderUnconfirmed } = payment
  const { article, items, summary } = currentPayload
  return (
    <div className="flex flex-col gap-3 px-6 py-5 text-body">
      <div className="border-b border-border pb-4">
        <p className="text-caption text-muted-foreground">{t('mediaDelivery.checkout.articleTitle')}</p>
        <div className="mt-0.5 flex items-baseline justify-between gap-4">
          <h3 title={article.title} className="line-clamp-2 text-heading wrap-anywhere">
            {article.title}
          </h3>
          <p className="shrink-0 text-body-sm text-muted-foreground">
            <PreviewLink {...preview} />
          </p>
        </div>
      </div>
      {repricedCodes && (
        <p
          role="alert"
          className="rounded-control bg-warning-soft px-3 py-2 text-caption text-balance text-warning"
        >
          {t('mediaDelivery.checkout.priceChangedAlert')}
        </p>
      )}
      <Line label={t('mediaDelivery.checkout.mediaCount')}>
        {t('mediaDelivery.checkout.mediaCountValue', { count: items.length })}
      </Line>
      <ul className="-mx-3 -my-1.5 max-h-50 min-h-8 overflow-y-auto px-3">
        {items.map(({ code, name, price }) => (
          <li key={code} className="flex h-8 items-center justify-between gap-4">
            <span className="truncate">{name}</span>
            <span className={cn(repricedCodes?.includes(code) && 'text-warning motion-safe:animate-pulse')}>
              ¥{price}
            </span>
          </li>
        ))}
      </ul>
      <hr className="border-border" />
      <Line label={t('mediaDelivery.checkout.estimatedDuration')}>{summary.estimated_duration_text}</Line>
      <Line label={t('mediaDelivery.checkout.totalAmount')}>
        <span className={cn('text-brand-amount', repricedCodes && 'text-warning')}>
          ¥{summary.total_amount}
        </span>
      </Line>
      <p className="flex items-center gap-1.5 text-caption text-secondary-foreground">
        <ShieldCheck className="size-3.5 shrink-0" />
        {t('mediaDelivery.checkout.refundNotice')}
      </p>
      {errorMessage && (
        <p role="alert" className="text-body-sm text-destructive">
          {errorMessage}
          {isOrderUnconfirmed && (
            <Button variant="link" size="xs" onClick={openMediaDeliveryOrders}>
              {t('mediaDelivery.workbench.viewOrders')}
            </Button>
          )}
        </p>
      )}
    </div>
  )
}

const Line = ({ label, children }: { label: string; children: ReactNode }) => (
  <p className="flex items-center justify-between text-body-sm">
    <span className="text-muted-foreground">{label}</span>
    {children}
  </p>
)

function PreviewLink({ url, isLoading, retry }: Checkout['preview']) {
  if (isLoading) return t('mediaDelivery.checkout.previewLinkLoading')
  if (url)
    return (
      <a
        href={url}
        target="_blank"
        rel="noreferrer"
        className="inline-flex items-center gap-1 text-primary hover:underline"
      >
        {t('mediaDelivery.checkout.previewLinkReady')}
        <ArrowUpRight className="size-3.5" />
      </a>
    )
  return (
    <>
      <span className="text-destructive">{t('mediaDelivery.checkout.previewLinkError')}</span>
      <Button variant="link" size="xs" onClick={retry}>
        [{t('mediaDelivery.checkout.previewRetry')}]
      </Button>
    </>
  )
}
