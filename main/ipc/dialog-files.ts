import { basename } from 'node:path'
import { AppError } from '../../common/app-error'
import { statIfThere } from '../../common/files'
import { extensionOf, SUPPORTED_FILE_EXTENSIONS } from '../../common/knowledge'
import { LIMITS } from '../../common/limits'
import { log } from '../base/log'

const DIALOG_PATH_TTL_MS = 5 * 60_000
/** Makes the window ask the user to choose the file again. */
const CHOOSE_AGAIN = { field: 'filePath', reason: 'selection_expired' }
const SWEEP_SIZE = 200
const MIB = 1024 * 1024

/**
 * Files outside the application's folders that the user recently chose, each with the time at which the choice
 * expires.
 */
const dialogSelectedPaths = new Map<string, number>()

export function registerDialogSelectedPath(path: string) {
  const now = Date.now()
  dialogSelectedPaths.set(path, now + DIALOG_PATH_TTL_MS)
  if (dialogSelectedPaths.size <= SWEEP_SIZE) return
  for (const [known, expiry] of dialogSelectedPaths) if (expiry < now) dialogSelectedPaths.delete(known)
}

/** Each choice in a dialog permits one import. */
export function consumeDialogSelectedPath(path: string) {
  const expiry = dialogSelectedPaths.get(path)
  if (expiry === undefined) throw new AppError('validation', 'File was not selected via dialog', CHOOSE_AGAIN)
  dialogSelectedPaths.delete(path)
  if (expiry < Date.now()) throw new AppError('validation', 'Dialog selection expired', CHOOSE_AGAIN)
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
