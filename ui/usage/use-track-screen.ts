import { useEffect } from 'react'
import { useParams } from 'react-router'
import { tracker } from './tracker'

let lastScreenName: string | undefined

interface ScreenOptions {
  /** Set this for dialogs, which count as a screen only while they are open. */
  active?: boolean
  /** Defaults to the brand of the current route. */
  brandId?: string
  isModal?: boolean
}

/** Records when a screen appears and disappears, and how long it was shown. */
export function useTrackScreen(screenName: string, options: boolean | ScreenOptions = {}) {
  const given = typeof options === 'boolean' ? { active: options } : options
  const { active = true, isModal } = given
  const route = useParams()
  const brandId = given.brandId ?? route.brandId

  useEffect(() => {
    if (!active) return
    const start = Date.now()
    tracker.track('screen_view', {
      screen_name: screenName,
      previous_screen: lastScreenName,
      brand_id: brandId,
      is_modal: isModal,
      timestamp: start,
    })
    lastScreenName = screenName
    return () => {
      const end = Date.now()
      tracker.track('screen_close', {
        screen_name: screenName,
        duration_ms: end - start,
        brand_id: brandId,
        timestamp: end,
      })
    }
  }, [screenName, active, brandId, isModal])
}
