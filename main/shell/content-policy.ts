import { isLoopbackUrl } from '../../common/loopback-url'
import { setting } from '../../common/settings'

/** Returns what the window's own pages may load. Only the development server needs inline scripts and `eval`. */
export function contentPolicy(usesDevServer: boolean): string {
  const service = serviceOrigin()
  const sources = {
    'default-src': ["'self'"],
    'script-src': ["'self'", ...(usesDevServer ? ["'unsafe-eval'", "'unsafe-inline'"] : [])],
    'style-src': ["'self'", "'unsafe-inline'", setting('webFontStyleOrigin')],
    'img-src': ["'self'", 'data:', 'https:', 'blob:'],
    'connect-src': ["'self'", 'blob:', ...(service ? [service] : [])],
    'font-src': ["'self'", setting('webFontFileOrigin')],
    'media-src': ["'self'", 'blob:'],
    'worker-src': ["'self'", 'blob:'],
    'frame-src': ["'self'", ...paymentOrigins()],
  }
  return Object.entries(sources)
    .map(([directive, allowed]) => `${directive} ${allowed.join(' ')}`)
    .join('; ')
}

export function serviceOrigin(): string | undefined {
  const url = setting('serviceUrl')
  return URL.canParse(url) ? new URL(url).origin : undefined
}

/** Returns the origins that the checkout's frame may load. A service on this computer has its own practice cashier. */
export function paymentOrigins(): string[] {
  const service = serviceOrigin()
  const domains = [setting('paymentDomain'), setting('paymentAssetDomain'), setting('paymentSandboxDomain')]
  return [
    ...domains.map(domain => `https://*.${domain}`),
    ...(service && isLoopbackUrl(service) ? [service] : []),
  ]
}
