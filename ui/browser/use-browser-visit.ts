import { useEffect, useRef } from 'react'
import { tracker } from '../usage/tracker'
import { useWorkspaceStore } from '../workspace-store'

/** Measures how long the user had a page in view. Returns the function that ends the visit early. */
export function useBrowserVisit(brandId: string) {
  const endVisit = useRef(() => {})
  useEffect(() => {
    let startedAt: number | undefined
    let lastUrl = ''
    const { browserState, browserUrl } = useWorkspaceStore.getState()
    const follow = (state: typeof browserState, url: string) => {
      if (state !== 'idle') startedAt ??= Date.now()
      // Closing the page loads the blank one.
      if (url && url !== 'about:blank') lastUrl = url
    }
    follow(browserState, browserUrl)
    const unsubscribe = useWorkspaceStore.subscribe(now => follow(now.browserState, now.browserUrl))
    const end = (endVisit.current = () => {
      if (startedAt === undefined) return
      const session_duration_ms = Date.now() - startedAt
      tracker.track('browser_close', { brand_id: brandId, last_url: lastUrl, session_duration_ms })
      startedAt = undefined
    })
    return () => {
      unsubscribe()
      end()
    }
  }, [brandId])
  return () => endVisit.current()
}
