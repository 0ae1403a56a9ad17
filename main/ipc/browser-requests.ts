import { AppError } from '../../common/app-error'
import { pick } from '../../common/ipc/request'
import { browserRequests } from '../../common/ipc/requests-browser'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'
import type { BrowserHost } from '../browser/browser-host'
import { openInAppBrowser } from '../shell/in-app-browser'
import { registerRequests } from './register'

const hostRequests = pick(
  browserRequests,
  'browser:close',
  'browser:navigate',
  'browser:goBack',
  'browser:goForward',
  'browser:takeover',
  'browser:release',
  'browser:getStatus',
  'browser:registerWebview',
  'browser:unregisterWebview',
  'browser:updateContainerBounds',
  'browser:cdpCommand',
)

/**
 * Registers the handlers for the embedded page. The host is looked up per request, because each new window has its
 * own.
 */
export function registerBrowserRequests(
  { ipc }: Pick<Application, 'ipc'>,
  findHost: () => BrowserHost | undefined,
) {
  const host = () => {
    const current = findHost()
    if (!current) throw new AppError('internal', 'BrowserHost 未初始化')
    return current
  }
  registerRequests(ipc, hostRequests, {
    'browser:close': options => host().close(options),
    'browser:navigate': ({ url }) => host().openEntered(url),
    'browser:goBack': () => host().goBack(),
    'browser:goForward': () => host().goForward(),
    'browser:takeover': () => host().takeover(),
    'browser:release': () => host().release(),
    'browser:getStatus': () => host().getStatus(),
    'browser:registerWebview': ({ webContentsId }) => host().registerWebview(webContentsId),
    'browser:unregisterWebview': () => host().unregisterWebview(),
    'browser:updateContainerBounds': bounds => host().updateContainerBounds(bounds),
    'browser:cdpCommand': ({ method, params }) => host().sendCdpCommand(method, params),
  })
}

/** Registers the handlers for in-app browser windows, which show a web site under a toolbar. */
export function registerInAppBrowserRequests(application: Application) {
  application.on('strayAddress', ({ url }) => void openInAppBrowser(application, url))
  registerRequests(application.ipc, pick(browserRequests, 'browser:openWindow', 'browser:closeWindow'), {
    'browser:openWindow': async ({ url, title }) => {
      if (!URL.canParse(url)) throw new AppError('validation', `无效的 URL: ${url}`)
      if (!/^https?:$/.test(new URL(url).protocol))
        throw new AppError('validation', `不允许打开非 HTTP(S) URL: ${url}`)
      const { id } = await openInAppBrowser(application, url, title)
      return { windowId: id }
    },
    'browser:closeWindow': ({ windowId }) => {
      const window = application.windows.all().find(({ id }) => id === windowId)
      log.debug(`[browser] Closing window ${windowId}`)
      if (window) window.close()
      else log.warn(`[browser] No window ${windowId} to close`)
    },
  })
}
