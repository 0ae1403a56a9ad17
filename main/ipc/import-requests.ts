import { basename } from 'node:path'
import { AppError } from '../../common/app-error'
import { importRequests, remoteParserRequests } from '../../common/ipc/requests-knowledge'
import type { FailedImport, ImportBatchResult } from '../../common/knowledge-records'
import type { IpcRegistry } from '../../runtime/types'
import { describeImportFailure } from '../knowledge/import/import-failure'
import type { ImportQueue } from '../knowledge/import/import-queue'
import type { Imports } from '../knowledge/import/imports'
import { RemoteParserClient } from '../knowledge/import/remote-parser-client'
import { admitChosenFile } from './dialog-files'
import { registerRequests } from './register'

type Ipc = Pick<IpcRegistry, 'handle'>

export function registerImportRequests(ipc: Ipc, { queueFor, importUrl, fetches }: Imports) {
  registerRequests(ipc, importRequests, {
    'knowledge:importFile': ({ brandId, filePath }) =>
      queueFor(brandId).importFile(admitChosenFile(filePath)),
    'knowledge:importBatch': ({ brandId, filePaths, targetDirPath }) =>
      importBatch(queueFor(brandId, targetDirPath), filePaths),
    'knowledge:importUrl': importUrl,
    'knowledge:cancelImportUrl': ({ requestId }) => fetches.cancel(requestId),
    'urlfetch:register': ({ requestId, webContentsId }) => fetches.completeMount(requestId, webContentsId),
    'urlfetch:failure': ({ requestId, reason }) => fetches.reportFailure(requestId, reason),
  })
}

/** An empty address means that no remote parser is configured. */
export function registerRemoteParserRequests(ipc: Ipc, baseUrl: string) {
  const client = () => {
    if (!baseUrl) throw new AppError('validation', 'Remote parser is not configured')
    return new RemoteParserClient({ baseUrl })
  }
  registerRequests(ipc, remoteParserRequests, {
    'remote:upload': async ({ filePath, parseType }) => ({
      taskId: await client().upload(admitChosenFile(filePath), parseType),
    }),
    'remote:poll': ({ taskId }) => client().poll(taskId),
  })
}

/** All files are admitted at once, because a choice could expire while a long batch runs. */
async function importBatch(queue: ImportQueue, filePaths: string[]): Promise<ImportBatchResult> {
  const outcomes = await Promise.allSettled(
    filePaths.map(async path => queue.importFile(admitChosenFile(path))),
  )
  const succeededTasks: ImportBatchResult['succeededTasks'] = []
  const failedTasks: FailedImport[] = []
  for (const [i, outcome] of outcomes.entries())
    if (outcome.status === 'rejected') failedTasks.push(describeImportFailure(filePaths[i], outcome.reason))
    else
      succeededTasks.push({ fileName: basename(filePaths[i]), status: 'success', itemId: outcome.value.id })
  const failures = failedTasks.map(
    ({ identifier, error }) => ({ fileName: identifier, status: 'failed', error }) as const,
  )
  return { results: [...succeededTasks, ...failures], succeededTasks, failedTasks }
}
