import { Plus } from 'lucide-react'
import { useState } from 'react'
import logo from '../../common/logo.svg'
import type { Brand } from '../../common/schemas/brands'
import { AddBrandDialog } from '../brands/add-brand-dialog'
import { BrandClaimDialog } from '../brands/brand-claim-dialog'
import { Button } from '../kit/button'
import { SignedInAccount } from '../sign-in/signed-in-account'
import { text } from '../texts'
import type { Offer } from './navigate-to-brand'

const t = text('common')

/** Invites a user without a brand to create the first one. */
export function NoBrandView({
  offer,
  onBrandCreated,
}: {
  offer: Offer
  onBrandCreated: (brand: Brand) => void
}) {
  const claimable = typeof offer === 'object' ? offer : undefined
  const [isClaiming, setIsClaiming] = useState(!!claimable)
  const [isAdding, setIsAdding] = useState(offer === 'new-brand')

  return (
    <div className="relative h-full">
      <div className="window-drag absolute inset-x-0 top-0 h-8" />
      <main className="flex h-full flex-col items-center justify-center px-6 text-center">
        <img src={logo} alt="" className="size-12" draggable={false} />
        <h1 className="mt-6 text-display">{t('noBrandTitle')}</h1>
        <p className="mt-1 text-secondary-foreground">{t('noBrandDescription')}</p>
        <Button size="lg" className="mt-6" onClick={() => setIsAdding(true)}>
          <Plus />
          {t('createBrand')}
        </Button>
      </main>
      <SignedInAccount className="absolute bottom-2 left-2 w-65" />
      <AddBrandDialog open={isAdding} onOpenChange={setIsAdding} onBrandCreated={onBrandCreated} />
      <BrandClaimDialog
        open={isClaiming}
        brand={claimable}
        onOpenChange={setIsClaiming}
        onCreated={onBrandCreated}
      />
    </div>
  )
}
