/*
 * Loads the platforms a brand can track together with the codes it does track, and stores each
 * toggle. Both parts share one cache entry per brand. A toggle sends the complete new code list,
 * puts it into the cache once it is stored, and then has the query fetch again, so that the stored
 * state has the last word.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { toast } from 'sonner'
import { AI_PLATFORMS } from '../../../common/ai-platforms'
import { hasFirstPlatforms, trackedPlatforms } from '../../../common/practice'
import { brandsApi } from '../../brands/brands-api'
import { platformsApi } from '../../insights/platforms-api'
import { text } from '../../texts'

const t = text('workspace')

export interface TrackablePlatform {
  code: string
  name: string
  isAvailable: boolean
}

/**
 * A code that is not in `AI_PLATFORMS` gets the list's length and so comes after the known ones:
 * with three known platforms these have 0 to 2 and an unknown one has 3.
 */
function displayPosition({ code }: TrackablePlatform) {
  const position = AI_PLATFORMS.findIndex(platform => platform.code === code)
  return position < 0 ? AI_PLATFORMS.length : position
}

/**
 * Available platforms come first, since 1 - 0 is positive when only `b` is available. Equal
 * availability gives 0, and the display position decides.
 */
const sortPlatformsByAvailability = (platforms: TrackablePlatform[]) =>
  platforms.toSorted(
    (a, b) => Number(b.isAvailable) - Number(a.isAvailable) || displayPosition(a) - displayPosition(b),
  )

/**
 * A brand whose platforms have never been chosen starts tracking all that are available. While there are none, nothing
 * is stored, so that the first key still starts the tracking.
 */
async function loadTracking(brandId: string) {
  const [trackable, brand] = await Promise.all([platformsApi.listTrackable(), brandsApi.get(brandId)])
  const platforms = sortPlatformsByAvailability(trackable)
  const enabledPlatformCodes = trackedPlatforms(brand, platforms)
  // Not awaited, so the list appears without waiting for the write. A failed write is only logged
  // and does not fail the load.
  if (hasFirstPlatforms(brand, platforms) && enabledPlatformCodes.length)
    brandsApi
      .update(brandId, { enabled_platforms: enabledPlatformCodes, platforms_initialized: true })
      .catch(error => console.warn('Failed to store the first tracked platforms:', error))
  return { platforms, enabledPlatformCodes }
}

export function usePlatformTracking(brandId: string) {
  const client = useQueryClient()
  const queryKey = ['platform-tracking', brandId]
  const { data, isPending, isError, refetch } = useQuery({ queryKey, queryFn: () => loadTracking(brandId) })
  const { platforms = [], enabledPlatformCodes = [] } = data ?? {}
  const [togglingCode, setTogglingCode] = useState<string>()

  async function togglePlatform(code: string) {
    // Each write replaces the whole list, so a second toggle started from the same codes would
    // undo the first one.
    if (togglingCode) return
    const codes = enabledPlatformCodes.includes(code)
      ? enabledPlatformCodes.filter(other => other !== code)
      : [...enabledPlatformCodes, code]
    setTogglingCode(code)
    try {
      // Without the flag, the next load would turn every platform on again once the list is empty.
      await brandsApi.update(brandId, { enabled_platforms: codes, platforms_initialized: true })
      // Moves the switch before the refetch has finished. After a failed write the cache is left
      // alone, and the switch keeps its old position.
      client.setQueryData(queryKey, { platforms, enabledPlatformCodes: codes })
      // Codes of unavailable platforms do not count, so a list with nothing but those leads to the
      // warning.
      const isTracking = platforms.some(({ code, isAvailable }) => isAvailable && codes.includes(code))
      if (isTracking) toast.success(t('pt.saveSuccess'))
      else toast.warning(t('pt.allDisabledWarning'))
    } catch {
      toast.error(t('pt.saveFailed'))
    }
    setTogglingCode(undefined)
    void client.invalidateQueries({ queryKey })
  }

  return {
    loading: isPending,
    hasFailed: isError && !data,
    onReload: refetch,
    platforms,
    enabledPlatformCodes,
    togglingCode,
    onToggle: togglePlatform,
  }
}
