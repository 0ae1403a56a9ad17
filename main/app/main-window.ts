import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { bridgeScript } from '../../common/ipc/bridge-script'
import type { PageSettings } from '../../common/page-settings'
import { chatSiteUrls, setting } from '../../common/settings'
import type { Application, AppWindow } from '../../runtime/types'
import { log } from '../base/log'
import { forgetDialogSelectedPaths } from '../ipc/dialog-files'
import { contentPolicy, paymentOrigins } from '../shell/content-policy'
import { windowsWithBridge } from '../shell/deep-link'
import { allowedOrigins, setupNavigationGuard } from '../shell/navigation-guard'
import { servePages } from '../shell/own-pages'
import { MAIN_WINDOW_SIZE } from '../shell/starting-window'
import { reportWindowUse } from '../shell/window-reports'
import { initBrowserHost } from './init-browser-host'
import type { Services } from './services'

/** Opens the window that shows the application's user interface and installs its guards. */
export async function openMainWindow(services: Services): Promise<AppWindow> {
  const { application, state, tracking, auditLogger, closeGuard } = services
  state.isWarmStartup = services.mainWindow !== undefined

  const devUrl = pageServerUrl(application)
  const window = await application.windows.open({
    ...MAIN_WINDOW_SIZE,
    minWidth: 1024,
    minHeight: 600,
    content: {
      kind: 'application',
      path: '/index.html',
      serve: servePages(join(application.appPath, 'dist'), () => contentPolicy(Boolean(devUrl))),
      bridge: await readBridge(application),
      devUrl,
    },
  })
  services.mainWindow = window
  initBrowserHost(services, window)

  window.on('didNavigate', forgetDialogSelectedPaths)
  registerWindowReloadControls(window)
  reportWindowUse(application, window, tracking.track)
  setupNavigationGuard(application, window, allowedOrigins(!application.isPackaged), url =>
    auditLogger.log('navigation_blocked', { url }),
  )
  services.agentWindows?.addWindow('main', window)
  services.updateManager?.init(window)
  closeGuard.watch(window)
  return window
}

/** Opens the main window again after a click on the macOS dock icon, a second start or the loss of its engine. */
export function reopenOnActivation(services: Services) {
  const { application } = services
  let isOpening = false
  application.on('activate', async () => {
    if (isOpening || windowsWithBridge(application).length) return
    isOpening = true
    try {
      await openMainWindow(services)
    } catch (error) {
      // This happens when the user logs out. An invisible instance would swallow every later start.
      log.error('[velmora] The window could not be opened again:', error)
      application.quit()
    } finally {
      isOpening = false
    }
  })
}

/** Returns the URL of the page server of `npm run dev`. Packaged builds never use it. */
export const pageServerUrl = (application: Application) =>
  application.isPackaged ? undefined : process.env.RENDERER_DEV_URL

async function readBridge({ appPath, version, isPackaged }: Application) {
  const settings: PageSettings = {
    serviceUrl: setting('serviceUrl'),
    version,
    isDevelopment: !isPackaged,
    chatSiteUrls: chatSiteUrls(process.env),
    paymentOrigins: paymentOrigins(),
    platform: process.platform as PageSettings['platform'],
  }
  const bridge = await readFile(join(appPath, 'out/main/bridge.js'), 'utf8')
  return bridgeScript(bridge, settings)
}

/** Guards against reloading the window, because the page would lose its state. */
function registerWindowReloadControls(window: AppWindow) {
  const isMac = process.platform === 'darwin'
  window.swallowKeys([
    { key: 'F5' },
    { key: 'F12' },
    { key: 'r', control: true },
    { key: 'r', meta: true },
    isMac ? { key: 'i', meta: true, alt: true } : { key: 'i', control: true, shift: true },
  ])
  window.suppressContextMenu()
}
