import { rmSync } from 'node:fs'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import type { SaveTarget } from '../../runtime/types'
import { isDiskFull } from './disk-full'

/**
 * Returns the error to report for a failed write to a path from the save dialog. Where the dialog had to empty the
 * file, the empty file is removed and the error says that an older one is gone. `message` is for errors whose cause the
 * user cannot remove.
 */
export function saveFailure(target: SaveTarget, error: unknown, message: string): AppError {
  const failure = explain(error, message)
  if (!target.isEmptied) return failure
  try {
    rmSync(target.path)
  } catch {}
  const loss = `${failure.message}。如果该位置原来有同名文件，它已不存在`
  return new AppError('io_error', loss, { ...failure.details, type: 'older_file_lost' })
}

function explain(error: unknown, message: string): AppError {
  if (error instanceof AppError) return error
  if (isDiskFull(error)) return new AppError('disk_full', '磁盘空间不足，无法保存文件')
  if (['EACCES', 'EPERM', 'EROFS'].includes((error as NodeJS.ErrnoException).code ?? ''))
    return new AppError('io_error', '文件写入权限不足，请检查保存路径权限', { type: 'permission_denied' })
  return new AppError('io_error', message, { error: errorMessage(error) })
}
