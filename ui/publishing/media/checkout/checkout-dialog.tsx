import { ArrowLeft, X } from 'lucide-react'
import { Button } from '../../../kit/button'
import { ConfirmDialog } from '../../../kit/confirm-dialog'
import { Dialog, DialogFooter, DialogHeader, DialogTitle } from '../../../kit/dialog'
import { IconButton } from '../../../kit/icon-button'
import { text } from '../../../texts'
import type { PublishCheckoutProps } from '../checkout-payload'
import { OrderSummary } from './order-summary'
import { CheckoutPaymentCard } from './payment-card'
import type { PaymentStatus } from './payment-controller'
import { PublishSuccessSubmittedView } from './submitted-view'
import { useCheckout } from './use-checkout'

const t = text('workspace')

const STATUS_TEXTS: Partial<Record<PaymentStatus, { text: string; className?: string }>> = {
  creating_order: { text: t('mediaDelivery.checkout.creatingOrder') },
  closing_payment: { text: t('mediaDelivery.checkout.closingOrder') },
  payment_success: { text: t('mediaDelivery.checkout.paymentSuccess'), className: 'text-success' },
  payment_timeout: { text: t('mediaDelivery.checkout.paymentTimeout'), className: 'text-warning' },
}

/** Shows the order, takes its payment and then confirms that it was submitted. */
export function PublishCheckoutDialog(props: PublishCheckoutProps) {
  const checkout = useCheckout(props)
  const { payment, submitted } = checkout
  const isClosing = payment.status === 'closing_payment'
  const isLocked = isClosing || payment.status === 'payment_success'
  const isDismissible = !isLocked && !payment.activeTransaction

  if (submitted)
    return <PublishSuccessSubmittedView open={props.open} context={submitted} onClose={props.onClose} />

  return (
    <Dialog
      open={props.open}
      onClose={checkout.goBack}
      closeOnBackdropClick={isDismissible}
      closeOnEscape={isDismissible}
      zIndex="z-[55]"
      className="max-w-194"
    >
      <DialogHeader className="flex items-center justify-between border-b border-border py-3.5 pr-4">
        <DialogTitle>{t('mediaDelivery.checkout.title')}</DialogTitle>
        <IconButton label={t('common:close')} disabled={isLocked} onClick={checkout.goBack}>
          <X className="size-4" />
        </IconButton>
      </DialogHeader>
      <div className="grid min-h-0 grid-cols-[minmax(0,1fr)_300px] grid-rows-[minmax(0,1fr)] overflow-y-auto">
        <OrderSummary payment={payment} preview={checkout.preview} />
        <CheckoutPaymentCard {...checkout} />
      </div>
      <DialogFooter className="justify-between">
        <Button data-autofocus variant="outline" disabled={isLocked} onClick={checkout.goBack}>
          <ArrowLeft />
          {t('mediaDelivery.checkout.returnToSelection')}
        </Button>
        <p role="status" className="text-body-sm text-muted-foreground">
          <span className={STATUS_TEXTS[payment.status]?.className}>
            {STATUS_TEXTS[payment.status]?.text}
          </span>
        </p>
      </DialogFooter>

      <ConfirmDialog
        open={checkout.isLeaveAsked}
        title={t('mediaDelivery.checkout.confirmCloseTitle')}
        description={t('mediaDelivery.checkout.confirmCloseDesc')}
        cancelLabel={t('mediaDelivery.checkout.confirmCloseCancel')}
        confirmLabel={t(
          isClosing ? 'mediaDelivery.checkout.closingOrder' : 'mediaDelivery.checkout.confirmCloseConfirm',
        )}
        loading={isClosing}
        onCancel={checkout.stay}
        onConfirm={checkout.leave}
      />
    </Dialog>
  )
}
