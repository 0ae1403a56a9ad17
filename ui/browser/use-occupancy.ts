import { useEffect } from 'react'
import { browserAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'
import { useWorkspaceStore } from '../workspace-store'

/** Returns the name of the other brand whose scheduled run holds the browser, if there is one. */
export function useOccupyingBrand(brandId: string) {
  useEffect(() => {
    const { setBrowserOccupancy } = useWorkspaceStore.getState()
    let wantsReply = true
    const unsubscribe = browserAPI.onOccupancyChanged(occupancy => {
      wantsReply = false
      setBrowserOccupancy(occupancy)
    })
    browserAPI
      .getOccupancy()
      .then(reply => wantsReply && setBrowserOccupancy(unwrapIpcResult(reply)))
      .catch(error => console.error('[BrowserTab] Failed to read the occupancy:', error))
    return () => {
      wantsReply = false
      unsubscribe()
    }
  }, [])
  const occupancy = useWorkspaceStore(store => store.browserOccupancy)
  return occupancy && occupancy.brandId !== brandId ? occupancy.brandName : undefined
}
