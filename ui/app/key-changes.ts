import type { QueryClient } from '@tanstack/react-query'
import { realPlatforms, usesKeys } from '../../common/practice'
import { browserAPI, desktopAPI, isDesktopMode } from '../bridge'

/** Returns whether any real platform can be asked. With the local service, that takes a key. */
export async function hasPlatformKey() {
  await browserAPI.syncWorkflowsNow()
  const { data = [] } = await desktopAPI.platforms.listTrackable()
  return realPlatforms(data).length > 0
}

/** Keys are entered in another window, so the platforms are synced whenever the user returns to this one. */
export function watchKeyChanges(client: QueryClient) {
  if (!isDesktopMode()) return
  // A failure shows no toast: the platforms stay as they are, and the settings have a button for the sync.
  async function syncPlatforms() {
    const { data = [] } = await desktopAPI.platforms.listTrackable()
    if (!usesKeys(data)) return
    await browserAPI.syncWorkflowsNow()
    for (const area of ['platform-tracking', 'practice-available'])
      void client.invalidateQueries({ queryKey: [area] })
  }
  addEventListener('focus', syncPlatforms)
  return () => removeEventListener('focus', syncPlatforms)
}
