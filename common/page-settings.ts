import type { chatSiteUrls } from './settings'

/** The settings available to the window's page. The bridge sets them before the page's first script runs. */
export interface PageSettings {
  /** The base URL of the service's API. It also serves the web pages until the maker hosts them elsewhere. */
  serviceUrl: string
  version: string
  /** True in an unpackaged run. */
  isDevelopment: boolean
  platform: 'darwin' | 'win32' | 'linux'
  chatSiteUrls: ReturnType<typeof chatSiteUrls>
  /** Where a payment form may lead, written as in a content policy. */
  paymentOrigins: string[]
}

declare global {
  var velmoraSettings: PageSettings
}
