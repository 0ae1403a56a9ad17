import type {
  ElectronAgentTransport,
  ElectronAPI,
  ElectronBrowserAPI,
  ElectronUrlFetchAPI,
} from '../common/ipc/bridge-api'
import type { PageSettings } from '../common/page-settings'
import { chatSiteUrls } from '../common/settings'

// The only place where the page accesses the globals that the bridge defines.
const globals = globalThis as {
  electronAPI?: ElectronAPI
  electronAgentTransport?: ElectronAgentTransport
  electronBrowserAPI?: ElectronBrowserAPI
  electronUrlFetchAPI?: ElectronUrlFetchAPI
  velmoraSettings?: PageSettings
}

/** Returns false when the page is opened in an ordinary browser, where signing in is impossible. */
export const isDesktopMode = () => desktopAPI !== undefined

export const desktopAPI = globals.electronAPI!
export const agentTransport = globals.electronAgentTransport!
export const browserAPI = globals.electronBrowserAPI!
export const urlFetchAPI = globals.electronUrlFetchAPI!

export const pageSettings: PageSettings = globals.velmoraSettings ?? {
  serviceUrl: location.origin,
  version: '',
  isDevelopment: true,
  platform: 'linux',
  chatSiteUrls: chatSiteUrls({}),
  paymentOrigins: [],
}

/** Returns the URL of a page on the maker's web site, for opening in the system browser. */
export const webSiteUrl = (path: string) =>
  // The address is empty when the local service could not start.
  new URL(path, pageSettings.serviceUrl || location.origin).href
