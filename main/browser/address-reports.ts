import type { AppWindow, Off, WebView } from '../../runtime/types'
import { sendToWindow } from '../base/window-events'

/** Reports the embedded page's URL changes to the window. */
export function reportAddress(view: WebView, window: AppWindow): Off[] {
  let last = { url: '', title: '' }
  const report = (url: string, title: string) => {
    last = { url, title }
    const [favicon] = view.icons
    sendToWindow(window, 'browser:navigationChanged', { ...last, ...(favicon && { favicon }) })
  }
  return [
    view.on('didNavigate', ({ url }) => report(url, view.title)),
    // The page that failed to load has been replaced by the engine's error page.
    view.on('didFailLoad', () => {
      if (view.url !== last.url) report(view.url, '')
    }),
    view.on('didNavigateInPage', ({ url }) => report(url, view.title)),
    view.on('titleUpdated', ({ title }) => {
      if (title !== last.title || view.url !== last.url) report(view.url, title)
    }),
  ]
}
