import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { brandLogosApi, brandsApi } from '../brands/brands-api'
import { useAuth } from '../sign-in/auth-provider'
import { useWorkspaceStore } from '../workspace-store'
import { LocalWorkspaceStore, workspaceFileOf } from './workspace-file'

/** Loads a brand, makes it the current one and remembers it for the next start. */
export function useBrand(brandId: string) {
  const accountId = useAuth().user?.id
  const {
    data: brand,
    error,
    refetch,
  } = useQuery({
    queryKey: ['brand', brandId],
    queryFn: () => brandsApi.get(brandId),
  })
  const { data: logo } = useQuery({
    queryKey: ['brand-logo', brandId],
    queryFn: () => brandLogosApi.get(brandId).catch(() => null),
  })

  useEffect(() => {
    if (brand) useWorkspaceStore.getState().setCurrentBrand(brand)
  }, [brand])

  useEffect(() => {
    if (!accountId) return
    new LocalWorkspaceStore(workspaceFileOf(accountId))
      .setLastActiveBrandId(brandId)
      .catch(error => console.error('Failed to save last active brandId:', error))
  }, [accountId, brandId])

  return {
    brand,
    /** Null when the brand has none, undefined while it is loading. */
    logo: logo === null ? (brand?.logo_url ?? null) : logo,
    error: error as (Error & { code?: string }) | null,
    reload: () => void refetch(),
  }
}
