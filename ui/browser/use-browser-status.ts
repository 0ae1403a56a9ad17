import { useEffect } from 'react'
import type { BrowserStatus } from '../../common/browser-status'
import { browserAPI } from '../bridge'
import { useWorkspaceStore } from '../workspace-store'
import { mapNativeStatus } from './browser-state'
import { useBrowserViewportStore } from './viewport-store'

/** Mirrors the embedded browser's status in the stores. The workspace page calls it, so it works without the tab. */
export function useBrowserStatus() {
  useEffect(() => {
    let wantsReply = true
    const stops = [
      browserAPI.onStatusChanged(status => {
        wantsReply = false
        applyStatus(status)
      }),
      browserAPI.onNavigationChanged(({ url }) => useWorkspaceStore.getState().setBrowserUrl(url)),
    ]
    browserAPI
      .getStatus()
      .then(({ data }) => wantsReply && data && applyStatus(data))
      .catch(error => console.error('[RightPanel] Failed to get browser status on mount:', error))
    return () => {
      wantsReply = false
      stops.forEach(stop => stop())
    }
  }, [])
}

function applyStatus(status: BrowserStatus) {
  const before = useWorkspaceStore.getState()
  const browserState = mapNativeStatus(status.state, status.takeoverRequested)
  const browserTakeoverReason = status.takeoverReason ?? null
  const isNewRequest =
    browserState === 'awaiting_takeover' &&
    (before.browserState !== browserState || before.browserTakeoverReason !== browserTakeoverReason)
  useWorkspaceStore.setState({
    browserState,
    browserUrl: status.url,
    browserTakeoverReason,
    ...(isNewRequest && { browserTakeoverId: String(Date.now()), browserTakeoverDialogDismissed: false }),
  })
  useBrowserViewportStore.setState({ viewportOverride: status.viewportOverride })
}
