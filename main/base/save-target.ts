import { rmSync } from 'node:fs'
import { AppError } from '../../common/app-error'
import type { SaveTarget } from '../../runtime/types'

/**
 * Returns the error to report for a failed write to a path from the save dialog. Where the dialog had to empty the
 * file, the empty file is removed and the error says that an older one is gone.
 */
export function saveFailure(target: SaveTarget, failure: AppError): AppError {
  if (!target.isEmptied) return failure
  try {
    rmSync(target.path)
  } catch {}
  const message = `${failure.message}。如果该位置原来有同名文件，它已不存在`
  return new AppError('io_error', message, { ...failure.details, type: 'older_file_lost' })
}
