import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { bridgeScript } from '../../common/ipc/bridge-script'
import type { PageSettings } from '../../common/page-settings'
import { APP_NAME, setting } from '../../common/settings'
import type { Application, AppWindow } from '../../runtime/types'
import { initBrowserHost } from '../browser/init-browser-host'
import type { Services } from '../services'
import { contentPolicy } from './content-policy'
import { windowsWithBridge } from './deep-link'
import { allowedOrigins, setupNavigationGuard } from './navigation-guard'
import { servePages } from './own-pages'
import { reportWindowUse } from './window-reports'

export const MAIN_WINDOW_SIZE = { width: 1440, height: 900 }

/** Opens the one window whose page is the application's user interface, with the guards around it. */
export async function openMainWindow(services: Services): Promise<AppWindow> {
  const { application, state, tracking, auditLogger, closeGuard } = services
  state.isWarmStartup = services.mainWindow !== undefined

  const window = await application.windows.open({
    ...MAIN_WINDOW_SIZE,
    minWidth: 1024,
    minHeight: 600,
    content: {
      kind: 'application',
      path: '/index.html',
      serve: servePages(join(application.appPath, 'dist'), () => contentPolicy(!application.isPackaged)),
      bridge: await readBridge(application),
      devUrl: pageServerUrl(application),
    },
  })
  services.mainWindow = window
  initBrowserHost(services, window)

  registerWindowReloadControls(window)
  reportWindowUse(application, window, tracking.track)
  setupNavigationGuard(application, window, allowedOrigins(!application.isPackaged), url =>
    auditLogger.log('navigation_blocked', { url }),
  )
  services.ipcBridge?.addWindow('main', window)
  services.updateManager?.init(window)
  closeGuard.watch(window)
  window.on('closed', () => services.ipcBridge?.removeWindow('main'))
  return window
}

/** macOS keeps the application without a window; elsewhere a later start asks for it. */
export function reopenOnActivation(services: Services) {
  services.application.on('activate', () => {
    if (!windowsWithBridge(services.application).length) void openMainWindow(services)
  })
}

/** The window works without the database, but nobody should find that out by losing something. */
export async function tellOfDatabaseFailure({ application, mainWindow }: Services, failure: unknown) {
  if (mainWindow?.isLoading)
    await new Promise(resolve => mainWindow.on('didFinishLoad', resolve as () => void))
  await application.dialogs.message(mainWindow, {
    kind: 'error',
    title: '数据库无法打开',
    message: '本次运行无法读取或保存品牌数据。请按下面的说明处理后重新启动。',
    detail: failure instanceof Error ? failure.message : String(failure),
    buttons: ['知道了'],
  })
}

/** Who started it from the desktop sees no terminal. The usual folder may be what is wrong, so this needs another. */
export async function tellOfFailedStart(application: Application, failure: unknown) {
  const folder = application.userDataPath
  const temporaryFolder = await mkdtemp(join(tmpdir(), 'velmora-'))
  try {
    application.userDataPath = temporaryFolder
  } catch {
    // The windows work already, and go on in the usual one.
  }
  await application.dialogs.message(undefined, {
    kind: 'error',
    title: `${APP_NAME} 无法启动`,
    message: `请检查数据文件夹能否写入、磁盘空间是否充足，然后重新启动：\n${folder}`,
    detail: failure instanceof Error ? failure.message : String(failure),
    buttons: ['知道了'],
  })
  await rm(temporaryFolder, { recursive: true, force: true })
}

/** The page server of `npm run dev`, in unpackaged runs only. */
export const pageServerUrl = (application: Application) =>
  application.isPackaged ? undefined : process.env.RENDERER_DEV_URL

async function readBridge({ appPath, version, isPackaged }: Application) {
  const settings: PageSettings = {
    serviceUrl: setting('serviceUrl'),
    version,
    isDevelopment: !isPackaged,
    platform: process.platform as PageSettings['platform'],
  }
  const bridge = await readFile(join(appPath, 'out/main/bridge.js'), 'utf8')
  return bridgeScript(bridge, settings)
}

/** The page would lose its state by a reload, and its users are no developers. */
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
