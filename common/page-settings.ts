import type { chatSiteUrls } from './settings'

/** What the window's page knows of the settings; the bridge sets it before the page's first script. */
export interface PageSettings {
  /** Base address of the service: its API and, until the maker has another host for it, its web pages. */
  serviceUrl: string
  version: string
  /** An unpackaged run. */
  isDevelopment: boolean
  platform: 'darwin' | 'win32' | 'linux'
  chatSiteUrls: ReturnType<typeof chatSiteUrls>
  /** Where a payment form may lead, written as in a content policy. */
  paymentOrigins: string[]
}

declare global {
  var velmoraSettings: PageSettings
}
