import { basename } from 'node:path'
import { AppError } from '../../../common/app-error'
import { errorMessage } from '../../../common/error-message'
import { statIfThere } from '../../../common/files'
import type { FailedImport } from '../../../common/knowledge-records'

/** Describes why a file of a batch was not imported. */
export function describeImportFailure(filePath: string, failure: unknown): FailedImport {
  const { code, message, details } =
    failure instanceof AppError ? failure : new AppError('internal', errorMessage(failure))
  const fileName = basename(filePath)
  return {
    identifier: fileName,
    error: { code, message, details: { fileName, ...details, fileSize: statIfThere(filePath)?.size } },
    context: { filePath },
  }
}
