import { create } from 'zustand'
import type { ViewportSize } from '../../common/browser-status'

/** Where the embedded page lies over the window, in whole pixels; all 0 until the browser tab has measured it. */
interface BrowserViewport {
  containerLeft: number
  containerTop: number
  containerWidth: number
  containerHeight: number
  /** The size in effect that automation gave the page. */
  viewportOverride: ViewportSize | null
  /** The user drags a divider between two panes. */
  isResizingPanel: boolean
}

export const useBrowserViewportStore = create<BrowserViewport>()(() => ({
  containerLeft: 0,
  containerTop: 0,
  containerWidth: 0,
  containerHeight: 0,
  viewportOverride: null,
  isResizingPanel: false,
}))
