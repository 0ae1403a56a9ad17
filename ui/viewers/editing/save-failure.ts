import { AppError } from '../../../common/app-error'
import { getIpcErrorMessage } from '../../requests/error-texts'

export const isDiskFull = (error: unknown) => error instanceof AppError && error.code === 'disk_full'

/** The file was changed or deleted by somebody else since it was read. */
export const isConflict = (
  error: unknown,
): error is AppError & { details: { type: 'changed' | 'missing' } } =>
  error instanceof AppError && error.code === 'conflict'

/** Failures of the file system that the user can do something about. */
const EXPLAINED = ['permission_denied', 'in_use', 'undeletable', 'older_file_lost']

/** Returns nothing for a failure about which the user can do nothing. */
export function describeSaveFailure(error: unknown) {
  if (isDiskFull(error)) return '磁盘空间不足，请清理磁盘后重试'
  if (error instanceof AppError && error.details?.type === 'unsaved_text') return error.message
  if (error instanceof AppError && EXPLAINED.includes(String(error.details?.type)))
    return getIpcErrorMessage(error)
}
