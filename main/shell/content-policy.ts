import { setting } from '../../common/settings'

/** Returns what the window's own pages may load. Only the development server needs inline scripts and `eval`. */
export function contentPolicy(usesDevServer: boolean): string {
  const service = serviceOrigin()
  const below = (domain: string) => `https://*.${domain}`
  const sources = {
    'default-src': ["'self'"],
    'script-src': ["'self'", ...(usesDevServer ? ["'unsafe-eval'", "'unsafe-inline'"] : [])],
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
