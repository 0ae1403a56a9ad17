import { ArrowUpRight, CircleCheck, Lightbulb } from 'lucide-react'
import { Badge } from '../../../kit/badge'
import { Button } from '../../../kit/button'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../kit/dialog'
import { MiddleDot } from '../../../kit/middle-dot'
import { text } from '../../../texts'
import { tracker } from '../../../usage/tracker'
import { openMediaDeliveryOrderDetail } from '../../../workspace/media-delivery-links'
import { showPublishRecords } from '../../records/show-publish-records'
import type { PaymentSuccessContext } from './payment-records'

const t = text('workspace')

export function PublishSuccessSubmittedView({
  open,
  context: { order_id, article, platforms, isEarlierOrder },
  onClose,
}: {
  open: boolean
  context: PaymentSuccessContext
  onClose(): void
}) {
  function viewOrder() {
    tracker.track('media_publish_order_view', {
      brand_id: article.brand_id,
      order_id,
      order_status: 'payment_success',
    })
    openMediaDeliveryOrderDetail(order_id)
  }
  return (
    <Dialog open={open} onClose={onClose} zIndex="z-[55]">
      <DialogHeader className="flex gap-3">
        <CircleCheck className="mt-0.5 size-6 shrink-0 text-success" />
        <div>
          <DialogTitle>{t('pi.publishTracking.submittedTitle')}</DialogTitle>
          <DialogDescription className="mt-1">
            {isEarlierOrder
              ? '您之前为这篇文章下的订单已经支付，因此没有再次下单。'
              : t('pi.publishTracking.submittedSubtitle')}
          </DialogDescription>
        </div>
        <DialogClose />
      </DialogHeader>
      <DialogContent className="flex flex-col py-4">
        <ul className="max-h-90 divide-y divide-border overflow-y-auto border-y border-border">
          {platforms.map(({ code, name, resource_kind, industry }) => (
            <li key={code} className="flex h-11 items-center pr-2">
              <span className="mr-auto truncate pr-4 text-body">{name}</span>
              <Badge>
                {t(
                  resource_kind === 'news'
                    ? 'mediaDelivery.detail.newsTag'
                    : 'mediaDelivery.detail.selfMediaTag',
                )}
              </Badge>
              {industry && (
                <span className="shrink-0 text-caption text-muted-foreground">
                  <MiddleDot />
                  {industry}
                </span>
              )}
            </li>
          ))}
        </ul>
        <p className="mt-4 flex items-center gap-1.5 text-caption text-muted-foreground">
          <Lightbulb className="size-3.5" />
          {t('pi.publishTracking.submittedFooterHint')}
        </p>
      </DialogContent>
      <DialogFooter>
        <Button variant="ghost" className="mr-auto -ml-2.5" onClick={viewOrder}>
          {t('pi.publishTracking.viewOrder')}
          <ArrowUpRight />
        </Button>
        <Button variant="outline" onClick={onClose}>
          {t('common:close')}
        </Button>
        <Button data-autofocus onClick={() => showPublishRecords(article.title)}>
          {t('pi.publishTracking.goToPreference')}
        </Button>
      </DialogFooter>
    </Dialog>
  )
}
