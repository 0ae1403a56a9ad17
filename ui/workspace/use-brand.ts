import { useEffect, useState } from 'react'
import { brandLogosApi, brandsApi } from '../brands/brands-api'
import { useAuth } from '../sign-in/auth-provider'
import { useWorkspaceStore } from '../workspace-store'
import { LocalWorkspaceStore, workspaceFileOf } from './workspace-file'

/** Opens a brand: it becomes the current one, and the one that the next start leads to. */
export function useBrand(brandId: string) {
  const brand = useWorkspaceStore(store => store.currentBrand)
  const accountId = useAuth().user?.id
  const [logo, setLogo] = useState<string | null>()
  const [error, setError] = useState<Error & { code?: string }>()
  const [attempt, setAttempt] = useState(0)

  useEffect(() => {
    let isOpen = true
    setError(undefined)
    brandsApi
      .get(brandId)
      .then(found => isOpen && useWorkspaceStore.getState().setCurrentBrand(found))
      .catch(error => isOpen && setError(error))
    brandLogosApi
      .get(brandId)
      .catch(() => null)
      .then(found => isOpen && setLogo(found))
    return () => {
      isOpen = false
    }
  }, [brandId, attempt])

  useEffect(() => {
    if (!accountId) return
    new LocalWorkspaceStore(workspaceFileOf(accountId))
      .setLastActiveBrandId(brandId)
      .catch(error => console.error('Failed to save last active brandId:', error))
  }, [accountId, brandId])

  return {
    brand: brand?.id === brandId ? brand : undefined,
    /** Null when it has none, undefined until that is known. */
    logo: logo === null ? (brand?.logo_url ?? null) : logo,
    error,
    reload: () => setAttempt(attempt + 1),
  }
}
