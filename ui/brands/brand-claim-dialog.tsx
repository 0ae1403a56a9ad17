import { Globe } from 'lucide-react'
import { useId, useState } from 'react'
import { toast } from 'sonner'
import type { Brand } from '../../common/schemas/brands'
import { Button } from '../kit/button'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../kit/dialog'
import { useAuth } from '../sign-in/auth-provider'
import { StrongText, text } from '../texts'
import { tracker } from '../usage/tracker'
import { useTrackScreen } from '../usage/use-track-screen'
import { brandsApi, type ServerBrand } from './brands-api'
import { clearBrandClaimDismissed, setBrandClaimDismissed } from './claim-dismissal'

const t = text('common')

/** Offers to create a brand that the user diagnosed on the web site. */
export function BrandClaimDialog({
  open,
  brand,
  onOpenChange,
  onCreated,
  onDismissed,
}: {
  open: boolean
  brand: ServerBrand | undefined
  onOpenChange: (open: boolean) => void
  onCreated: (brand: Brand) => void
  /** Called when the user postpones the offer. */
  onDismissed?: () => void
}) {
  useTrackScreen('brand_claim', { isModal: true, active: open })
  const { user } = useAuth()
  const [creating, setCreating] = useState(false)
  const descriptionId = useId()

  async function create() {
    if (!brand || creating) return
    setCreating(true)
    tracker.track('brand_claim_clicked', {
      brand_id: brand.brand_id,
      has_website_url: !!brand.website_url,
    })
    const result = {
      source: 'server_claim',
      has_logo: false,
      website_count: brand.website_url ? 1 : 0,
      file_count: 0,
    }
    try {
      const created = await brandsApi.claim(brand)
      tracker.track('workspace_brand_create_result', { status: 'success', ...result })
      onOpenChange(false)
      onCreated(created)
    } catch (error) {
      const { code, message } = error as Error & { code?: string }
      const failure = { error_code: code, error_message: message }
      tracker.track('brand_claim_create_failed', { brand_id: brand.brand_id, ...failure })
      tracker.track('workspace_brand_create_result', { status: 'failure', ...result, ...failure })
      toast.error(t('brandClaimCreateFailed'))
      onOpenChange(false)
      if (user) clearBrandClaimDismissed(user.id)
    }
    setCreating(false)
  }

  function putOff() {
    if (!brand || creating) return
    if (user) setBrandClaimDismissed(user.id)
    tracker.track('brand_claim_dismissed', { brand_id: brand.brand_id })
    onOpenChange(false)
    onDismissed?.()
  }

  return (
    <Dialog
      open={open}
      onClose={() => !creating && onOpenChange(false)}
      className="max-w-110"
      aria-describedby={descriptionId}
    >
      <DialogHeader>
        <DialogTitle>{t('brandClaimTitle')}</DialogTitle>
        <DialogClose label={t('brand.add.closeAriaLabel')} />
      </DialogHeader>
      <DialogContent className="pt-2">
        <DialogDescription id={descriptionId}>
          {brand?.brand_name ? (
            <StrongText text={t('brandClaimDescription')} values={{ name: brand.brand_name }} />
          ) : (
            t('brandClaimDescriptionFallback')
          )}
        </DialogDescription>
        {brand?.website_url && (
          <p className="mt-3 flex items-center gap-1.5 text-body-sm text-muted-foreground">
            <Globe aria-hidden className="size-3.5 shrink-0" />
            <span className="truncate" title={brand.website_url}>
              {t('brandClaimWebsite', { url: brand.website_url })}
            </span>
          </p>
        )}
      </DialogContent>
      <DialogFooter>
        <Button variant="outline" disabled={creating} onClick={putOff}>
          {t('brandClaimLater')}
        </Button>
        <Button data-autofocus busy={creating} onClick={create}>
          {creating ? t('brand.add.submitLoading') : t('brandClaimCreate')}
        </Button>
      </DialogFooter>
    </Dialog>
  )
}
