import type {
  ElectronAgentTransport,
  ElectronAPI,
  ElectronBrowserAPI,
  ElectronUrlFetchAPI,
} from '../common/ipc/bridge-api'
import type { PageSettings } from '../common/page-settings'
import { chatSiteUrls } from '../common/settings'

// The one place where the page touches what the bridge put into its global scope.
const globals = globalThis as {
  electronAPI?: ElectronAPI
  electronAgentTransport?: ElectronAgentTransport
  electronBrowserAPI?: ElectronBrowserAPI
  electronUrlFetchAPI?: ElectronUrlFetchAPI
  velmoraSettings?: PageSettings
}

/** False when the page was opened in an ordinary browser, where nobody can sign in. */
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

/** The maker's web site: pages for people, opened in the system browser. */
export const webSiteUrl = (path: string) => new URL(path, pageSettings.serviceUrl).href
