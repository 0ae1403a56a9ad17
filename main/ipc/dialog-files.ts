import { basename } from 'node:path'
import { AppError } from '../../common/app-error'
import { statIfThere } from '../../common/files'
import { extensionOf, SUPPORTED_FILE_EXTENSIONS } from '../../common/knowledge'
import { LIMITS } from '../../common/limits'
import { log } from '../base/log'

/** Makes the window ask the user to choose the file again. */
const CHOOSE_AGAIN = { field: 'filePath', reason: 'selection_expired' }
const MIB = 1024 * 1024

/** Files outside the application's folders that the user has chosen in the present page of the main window. */
const dialogSelectedPaths = new Set<string>()

export const registerDialogSelectedPath = (path: string) => void dialogSelectedPaths.add(path)

/** Must be called when another document replaces the page, because the forms that held the choices are gone. */
export const forgetDialogSelectedPaths = () => dialogSelectedPaths.clear()

/** Each choice in a dialog permits one import. */
export function consumeDialogSelectedPath(path: string) {
  if (!dialogSelectedPaths.delete(path))
    throw new AppError('validation', 'File was not selected via dialog', CHOOSE_AGAIN)
}

/** Returns the path if the user chose it and the file can be imported. */
export function admitChosenFile(path: string) {
  consumeDialogSelectedPath(path)
  validateImportFile(path)
  return path
}

export function validateImportFile(path: string) {
  const extension = extensionOf(path)
  if (!SUPPORTED_FILE_EXTENSIONS.includes(extension))
    throw new AppError('validation', `Unsupported file type: .${extension || 'unknown'}`)
  const file = statIfThere(path)
  if (!file) {
    log.warn('[IPC] File not found or inaccessible at raw path:', path)
    throw new AppError('not_found', 'File not found', { filename: basename(path) })
  }
  if (file.size > LIMITS.MAX_FILE_SIZE)
    throw new AppError('file_too_large', 'File exceeds size limit', { limitMB: LIMITS.MAX_FILE_SIZE / MIB })
}
