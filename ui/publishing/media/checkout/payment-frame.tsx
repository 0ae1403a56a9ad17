import { type SyntheticEvent, useEffect, useMemo, useState } from 'react'
import { pageSettings } from '../../../bridge'
import { Button } from '../../../kit/button'
import { cn } from '../../../kit/cn'
import { text } from '../../../texts'
import { CodeVeil, LoadingVeil } from './code-veil'
import { buildPaymentDocument } from './payment-form'

const t = text('workspace')

const MAX_SKELETON_FALLBACK_MS = 2500
const FIRST_LOAD_GRACE_MS = 800
const LATER_LOAD_GRACE_MS = 200
const IFRAME_LOAD_TIMEOUT_MS = 10_000

/** Submits the provider's form in a frame. The first load is the form, and the second is the provider's page. */
export function PaymentFrame({ providerHtml, onRetryLoad }: { providerHtml: string; onRetryLoad(): void }) {
  const formDocument = useMemo(
    () => buildPaymentDocument(providerHtml, pageSettings.paymentOrigins),
    [providerHtml],
  )
  const [loads, setLoads] = useState(0)
  const isFallbackDue = useHasElapsed(MAX_SKELETON_FALLBACK_MS)
  const isGraceOver = useHasElapsed(
    loads ? (loads === 1 ? FIRST_LOAD_GRACE_MS : LATER_LOAD_GRACE_MS) : undefined,
  )
  const isRevealed = isFallbackDue || isGraceOver
  const hasFailed = (useHasElapsed(IFRAME_LOAD_TIMEOUT_MS) && loads < 2) || !formDocument

  function handleLoad({ currentTarget: frame }: SyntheticEvent<HTMLIFrameElement>) {
    setLoads(count => count + 1)
    if (loads > 0) return
    try {
      // A field named "submit" would hide the form's own method.
      HTMLFormElement.prototype.submit.call(frame.contentDocument?.forms[0])
    } catch (error) {
      console.warn('[CheckoutPaymentCard] 支付宝表单提交异常:', error)
    }
  }

  return (
    <>
      {formDocument && (
        <div
          className={cn(
            'grid size-full place-items-center bg-white transition-opacity duration-300',
            !isRevealed && 'opacity-0',
          )}
        >
          <iframe
            title="alipay-qrcode"
            aria-label="支付宝二维码"
            sandbox="allow-scripts allow-forms allow-same-origin"
            scrolling="no"
            srcDoc={formDocument}
            className="size-45 scheme-light"
            onLoad={handleLoad}
          />
        </div>
      )}
      {hasFailed ? (
        <CodeVeil>
          {t('mediaDelivery.checkout.qrCodeLoadError')}
          <Button size="sm" onClick={onRetryLoad}>
            {t('mediaDelivery.checkout.qrCodeRetry')}
          </Button>
        </CodeVeil>
      ) : (
        !isRevealed && <LoadingVeil />
      )}
    </>
  )
}

/** Returns true for good once the delay has passed. A changed delay starts the wait anew. */
function useHasElapsed(delayMs?: number) {
  const [hasElapsed, setHasElapsed] = useState(false)
  useEffect(() => {
    if (delayMs === undefined) return
    const timer = setTimeout(() => setHasElapsed(true), delayMs)
    return () => clearTimeout(timer)
  }, [delayMs])
  return hasElapsed
}
