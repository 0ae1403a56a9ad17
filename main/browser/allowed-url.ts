import { AppError } from '../../common/app-error'

/** Only web pages and the blank page are allowed. */
export function isBrowserNavigationAllowed(url: string): boolean {
  if (url.trim() === 'about:blank') return true
  return URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol)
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
