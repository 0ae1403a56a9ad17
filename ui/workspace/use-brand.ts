import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { Brand } from '../../common/schemas/brands'
import { brandLogosApi, brandsApi } from '../brands/brands-api'
import { useWorkspaceStore } from '../workspace-store'

const LOGO_CACHE_MS = 5 * 60_000

/** Loads a brand and makes it the current one. The previous brand's record stays current until then. */
export function useBrand(brandId: string) {
  const {
    data: brand,
    error,
    refetch,
  } = useQuery({
    queryKey: ['brand', brandId],
    queryFn: () => brandsApi.get(brandId),
    initialData: () => {
      const { currentBrand } = useWorkspaceStore.getState()
      return currentBrand?.id === brandId ? currentBrand : undefined
    },
  })

  useEffect(() => {
    if (brand) useWorkspaceStore.getState().setCurrentBrand(brand)
  }, [brand])
  useEffect(() => () => useWorkspaceStore.getState().setCurrentBrand(null), [])

  return { brand, error: error as (Error & { code?: string }) | null, reload: () => void refetch() }
}

/** Returns the logo stored on this computer, else the record's own. It is loaded again when the record changes. */
export function useBrandLogo({ id, updated_at, logo_url }: Brand) {
  const { data } = useQuery({
    queryKey: ['brand-logo', id, updated_at],
    queryFn: () => brandLogosApi.get(id).catch(() => null),
    gcTime: LOGO_CACHE_MS,
  })
  return data ?? logo_url
}
