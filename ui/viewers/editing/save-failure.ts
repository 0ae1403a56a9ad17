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

/** Their messages are written for the user and name the file. */
const SELF_EXPLAINED = ['unsaved_text', 'unusable_name']

/** Returns nothing for a failure about which the user can do nothing. */
export function describeSaveFailure(error: unknown) {
  if (isDiskFull(error)) return '磁盘空间不足，请清理磁盘后重试'
  if (!(error instanceof AppError)) return
  const type = String(error.details?.type)
  if (SELF_EXPLAINED.includes(type)) return error.message
  if (EXPLAINED.includes(type) || error.code === 'not_found') return getIpcErrorMessage(error)
}
