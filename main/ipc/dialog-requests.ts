import { basename } from 'node:path'
import { replaceByCopy, statIfThere } from '../../common/files'
import { type ChosenFile, dialogRequests } from '../../common/ipc/requests-window'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'
import { resolveLocalPath } from '../base/path-guards'
import { saveFailure } from '../base/save-target'
import { registerDialogSelectedPath } from './dialog-files'
import { registerRequests } from './register'

const documents = [{ name: 'Documents', extensions: ['docx', 'pptx', 'xlsx', 'md'] }]

/** Registers the handlers for dialogs and window controls. Each acts on the window that sent the request. */
export function registerDialogRequests(application: Application, userDataDir: string) {
  const { ipc, dialogs, windows } = application
  application.on('fileDropped', ({ path }) => registerDialogSelectedPath(path))

  registerRequests(ipc, dialogRequests, {
    'window:startDragging': () => {},
    'window:toggleMaximize': (_, { sender }) =>
      sender.isMaximized ? sender.unmaximize() : sender.maximize(),

    // Used when the page cannot recover, so the page is not asked to confirm.
    'app:relaunch': () => {
      log.info('[IPC] app:relaunch requested by renderer ErrorBoundary')
      application.relaunch()
      application.exit(0)
    },
    'app:reloadWindow': () => {
      log.info('[IPC] app:reloadWindow requested by renderer ErrorBoundary')
      return (windows.focused() ?? windows.all()[0])?.reload()
    },

    'dialog:openDirectory': (_, { sender }) => dialogs.openFolder(sender),
    'dialog:confirm': async ({ message, kind }, { sender }) => {
      const buttons = ['Cancel', 'OK']
      const options = { message, buttons, defaultButton: 1, cancelButton: 0 }
      return (await dialogs.message(sender, { kind: kind === 'warning' ? kind : 'info', ...options })) === 1
    },
    'dialog:openFiles': async (options, { sender }) => {
      const paths = await dialogs.openFiles(sender, { many: true, filters: options?.filters ?? documents })
      for (const path of paths) registerDialogSelectedPath(path)
      return paths.length ? paths.map(describe) : null
    },

    'dialog:saveFile': async ({ sourcePath, defaultName }, { sender }) => {
      const source = resolveLocalPath(userDataDir, sourcePath)
      const filters = [{ name: 'All Files', extensions: ['*'] }]
      const target = await dialogs.saveFile(sender, { name: defaultName, filters })
      if (!target) return { canceled: true }
      try {
        await replaceByCopy(target.path, source)
      } catch (error) {
        log.error('[KB] saveFile copy failed:', error)
        throw saveFailure(target, error, '保存文件失败')
      }
      return { canceled: false, filePath: target.path }
    },
  })
}

function describe(path: string): ChosenFile {
  const file = statIfThere(path)
  return { path, name: basename(path), size: file?.size ?? 0, mtime: file?.mtime.toISOString() }
}
