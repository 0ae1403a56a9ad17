import { lazy, useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Brand } from '../../common/schemas/brands'
import type { ServerBrand } from '../brands/brands-api'
import { clearBrandClaimDismissed, isBrandClaimDismissed } from '../brands/claim-dismissal'
import { Waiting } from '../kit/placeholders'
import { useAuth } from '../sign-in/auth-provider'
import { text } from '../texts'
import { useWorkspaceStore } from '../workspace-store'
import { findBrandToOpen, findClaimableBrand } from './find-brand'
import { WorkspacePage } from './workspace-page'

const t = text('common')

const NoBrandView = lazy(async () => ({ default: (await import('./no-brand-view')).NoBrandView }))

/** The dialog, if any, that opens immediately for a user without a brand. */
export type Offer = 'nothing' | 'new-brand' | ServerBrand

async function decide(accountId: string | undefined): Promise<{ brand: Brand } | { offer: Offer }> {
  try {
    const brand = await findBrandToOpen(accountId)
    if (brand) return { brand }
  } catch (error) {
    console.warn('[NavigateToBrand] 加载品牌列表失败，降级为无品牌处理:', error)
    return { offer: 'new-brand' }
  }
  if (isBrandClaimDismissed(accountId)) return { offer: 'nothing' }
  return { offer: (await findClaimableBrand()) ?? 'new-brand' }
}

/** Redirects a signed-in user to a brand, or offers to create one. */
export function NavigateToBrand() {
  const navigate = useNavigate()
  // Depend only on the id, so that a refreshed session does not disturb a user who is filling in the form.
  const accountId = useAuth().user?.id
  const [offer, setOffer] = useState<Offer>()

  useEffect(() => {
    let shown = true
    void decide(accountId).then(async next => {
      // If the code cannot be loaded, the page of the brand says so.
      if ('brand' in next) await WorkspacePage.loadAhead().catch(() => {})
      if (!shown) return
      if ('offer' in next) return setOffer(next.offer)
      // The workspace can then show at once.
      useWorkspaceStore.getState().setCurrentBrand(next.brand)
      void navigate(`/brand/${next.brand.id}`, { replace: true })
    })
    return () => {
      shown = false
    }
  }, [accountId, navigate])

  function openNewBrand({ id }: { id: string }) {
    if (accountId) clearBrandClaimDismissed(accountId)
    setOffer(undefined)
    void navigate(`/brand/${id}`, { replace: true })
  }

  return offer ? <NoBrandView offer={offer} onBrandCreated={openNewBrand} /> : <Waiting text={t('loading')} />
}
