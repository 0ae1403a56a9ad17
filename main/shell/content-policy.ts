import { setting } from '../../common/settings'

/** What the window's own pages may load and talk to. In development also what the page server's reloading needs. */
export function contentPolicy(isDevelopment: boolean): string {
  const service = serviceOrigin()
  const below = (domain: string) => `https://*.${domain}`
  const sources = {
    'default-src': ["'self'"],
    'script-src': ["'self'", ...(isDevelopment ? ["'unsafe-eval'", "'unsafe-inline'"] : [])],
    'style-src': ["'self'", "'unsafe-inline'", setting('webFontStyleOrigin')],
    'img-src': ["'self'", 'data:', 'https:', 'blob:'],
    'connect-src': ["'self'", ...(service ? [service] : [])],
    'font-src': ["'self'", setting('webFontFileOrigin')],
    'media-src': ["'self'", 'blob:'],
    'worker-src': ["'self'", 'blob:'],
    'frame-src': [
      "'self'",
      below(setting('paymentDomain')),
      below(setting('paymentAssetDomain')),
      below(setting('paymentSandboxDomain')),
    ],
  }
  return Object.entries(sources)
    .map(([directive, allowed]) => `${directive} ${allowed.join(' ')}`)
    .join('; ')
}

export function serviceOrigin(): string | undefined {
  const url = setting('serviceUrl')
  return URL.canParse(url) ? new URL(url).origin : undefined
}
