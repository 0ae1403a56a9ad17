import { type Application, type AppWindow, PAGE_ORIGIN } from '../../runtime/types'
import { log } from '../base/log'
import { serviceOrigin } from './content-policy'
import { openInAppWindow } from './in-app-window'

const developmentOrigins = ['localhost', '127.0.0.1'].flatMap(host => [
  `http://${host}:1420`,
  `http://${host}:8000`,
])

/** Returns the origins that the main window may navigate to. Scheme, host and port must all match. */
export function allowedOrigins(isDevelopment: boolean): string[] {
  const service = serviceOrigin()
  return [PAGE_ORIGIN, ...(isDevelopment ? developmentOrigins : service ? [service] : [])]
}

export function isAllowed(url: string, origins: string[]): boolean {
  // A "blob:" address has the origin of the page that made it.
  return /^https?:/i.test(url) && URL.canParse(url) && origins.includes(new URL(url).origin)
}

/** Keeps the window on its own pages. Links that request a new window open in the system browser. */
export function setupNavigationGuard(
  application: Application,
  window: AppWindow,
  origins: string[],
  onBlocked: (url: string) => void,
) {
  window.on('willNavigate', event => {
    if (isAllowed(event.url, origins)) return
    event.preventDefault()
    if (URL.canParse(event.url)) log.warn('[security] Blocked navigation to:', event.url)
    onBlocked(event.url)
  })
  window.on('newWindow', async ({ url }) => {
    if (!/^https?:\/\//i.test(url)) return
    try {
      await application.shell.openExternal(url)
    } catch (error) {
      log.error('[security] Failed to open external URL, falling back to in-app window:', url, error)
      await openInAppWindow(application, url)
    }
  })
}
