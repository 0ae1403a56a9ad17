import { AppError } from '../../common/app-error'
import { setting } from '../../common/settings'

/** Only web pages and the blank page are allowed, except for the service's account pages. */
export function isBrowserNavigationAllowed(url: string): boolean {
  if (url.trim() === 'about:blank') return true
  return URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol) && !isAccountPage(url)
}

/** The user may be signed in there, and automation could change the keys. The practice sites have other host names. */
export function isAccountPage(url: string): boolean {
  const service = setting('serviceUrl')
  return URL.canParse(service) && URL.canParse(url) && siteOf(url) === siteOf(service)
}

/** The local service answers under several names of this computer. */
function siteOf(url: string) {
  const { hostname, port, protocol } = new URL(url)
  const name = hostname.replace(/\.$/, '').replace(/^(127\.[\d.]+|\[::1\]|0\.0\.0\.0)$/, 'localhost')
  return `${name}:${port || (protocol === 'https:' ? '443' : '80')}`
}

export const navigationBlocked = (url: string) => new AppError('validation', `导航被拦截: ${url}`, { url })

/** These reach other pages, the engine itself or local files, where the address rule would not apply. */
const commandsBeyondThePage =
  /^(Target\.|Browser\.|DOM\.setFileInputFiles$|Input\.dispatchDragEvent$|Page\.setDownloadBehavior$)/

/** Applies the address rule to a DevTools command that the window sends. */
export function requireAllowedCommand(method: string, params?: { url?: unknown }) {
  if (params?.url !== undefined && !isBrowserNavigationAllowed(String(params.url)))
    throw navigationBlocked(String(params.url))
  if (commandsBeyondThePage.test(method)) throw new AppError('validation', `不允许执行 CDP 命令: ${method}`)
}
