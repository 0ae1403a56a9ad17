import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useId } from 'react'
import { toast } from 'sonner'
import type { TabIndustryRecommendation } from '../../../../common/media-delivery'
import { SYSTEM_BRAND_ID } from '../../../../common/schemas/brands'
import { useMediaDeliverySettingsStore } from '../../../settings/media-delivery-settings'
import { text } from '../../../texts'
import { mediaDeliveryApi } from '../media-delivery-api'

const t = text('workspace')

export interface TabIndustries {
  candidateIndustries: string[]
  allIndustries: string[]
  /** The industries with which the tab's filter starts. */
  preselected: string[]
}

function toTabIndustries(recommendation?: TabIndustryRecommendation): TabIndustries {
  const { allIndustries = [], candidateIndustries = [], primaryIndustry } = recommendation ?? {}
  const candidates = [...new Set(candidateIndustries)].filter(name => allIndustries.includes(name))
  const best = candidates.length ? candidates : allIndustries.filter(name => name === primaryIndustry)
  const preselected = useMediaDeliverySettingsStore.getState().autoSelectBrandIndustry ? best : []
  return { candidateIndustries: candidates, allIndustries, preselected }
}

const NO_PREFERENCES = {
  industries: { news: toTabIndustries(), self_media: toTabIndustries() },
  sourcePlatforms: [] as string[],
  pinnedCodes: [] as string[],
}

/** Each request may fail on its own; the catalogue then loads without it. */
async function loadPreferences(brandId: string): Promise<typeof NO_PREFERENCES> {
  const [industries, sourcePlatforms, pinnedCodes] = await Promise.all([
    mediaDeliveryApi.getRecommendedIndustries(brandId).catch(() => undefined),
    mediaDeliveryApi.getRecommendedSourcePlatforms(brandId).catch(() => []),
    mediaDeliveryApi.getPinnedPlatforms(brandId).catch(() => []),
  ])
  return {
    industries: {
      news: toTabIndustries(industries?.news),
      self_media: toTabIndustries(industries?.self_media),
    },
    sourcePlatforms,
    pinnedCodes,
  }
}

/** Loads what tailors the catalogue to a brand: its industries, its most cited sources and its pinned media. */
export function useBrandPreferences(brandId: string) {
  const client = useQueryClient()
  const hasBrand = !!brandId && brandId !== SYSTEM_BRAND_ID
  const queryKey = ['media-preferences', brandId, useId()]
  const { data } = useQuery({
    queryKey,
    queryFn: () => (hasBrand ? loadPreferences(brandId) : NO_PREFERENCES),
  })

  /** `goToFirstPage` is offered when the newly pinned medium leaves the page that is shown. */
  async function togglePin(code: string, goToFirstPage?: () => void) {
    if (!hasBrand) return
    try {
      const { pinnedCodes, isPinned } = await mediaDeliveryApi.togglePinnedPlatform(brandId, code)
      client.setQueryData(queryKey, { ...data, pinnedCodes })
      if (!isPinned) toast.info(t('mediaDelivery.unpinnedSuccess'))
      else if (!goToFirstPage) toast.success(t('mediaDelivery.pinnedSuccess'))
      else
        toast.success(t('mediaDelivery.pinnedSuccessPageMove'), {
          action: { label: t('mediaDelivery.goToFirstPage'), onClick: goToFirstPage },
        })
    } catch {
      toast.error(t('mediaDelivery.pinFailed'))
    }
  }

  return { ...(data ?? NO_PREFERENCES), isReady: !!data, togglePin }
}
