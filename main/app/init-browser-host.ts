import { join } from 'node:path'
import type { AppWindow } from '../../runtime/types'
import { log } from '../base/log'
import { sendToAllWindows } from '../base/window-events'
import { BrowserHost } from '../browser/browser-host'
import { HtmlConverter } from '../browser/html-converter'
import { PageScripts } from '../browser/page-scripts'
import type { Services } from './services'

/** Creates the embedded page of a new main window and closes that of the previous window. */
export function initBrowserHost(services: Services, mainWindow: AppWindow) {
  const { application, tracking, browserHost } = services
  browserHost?.close().catch(error => log.warn('[BrowserHost] The last page did not close:', error))
  const program = join(application.appPath, 'out/main')
  services.browserHost = new BrowserHost({
    mainWindow,
    webViews: application.webViews,
    scripts: new PageScripts(join(program, 'browser-scripts')),
    converter: new HtmlConverter(join(program, 'html-thread.js')),
    track: tracking.track,
    onStatusChanged: status => sendToAllWindows(application, 'browser:statusChanged', status),
    confirmLeave: async () =>
      (await application.dialogs.message(mainWindow, {
        kind: 'warning',
        title: '离开这个网页？',
        message: '您在网页中填写的内容可能还没有保存，离开后会丢失。',
        buttons: ['留在网页', '离开'],
        cancelButton: 0,
      })) === 1,
    onTakeoverRequest: reason => sendToAllWindows(application, 'browser:takeoverRequested', { reason }),
  })
  // A scheduled run may outlast the window that it began in.
  const occupancy = services.scheduledRuns?.getOccupancy()
  if (occupancy) void services.browserHost.setOverlayBrand(occupancy.brandName)
}
