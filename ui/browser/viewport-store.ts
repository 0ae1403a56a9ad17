import { create } from 'zustand'
import type { ViewportSize } from '../../common/browser-status'

/** The embedded page's bounds in the window, in whole pixels. All are 0 until the browser tab has measured them. */
interface BrowserViewport {
  containerLeft: number
  containerTop: number
  containerWidth: number
  containerHeight: number
  /** The viewport size that automation has set for the page, if any. */
  viewportOverride: ViewportSize | null
  /** True while the user is dragging a divider between two panes. */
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
