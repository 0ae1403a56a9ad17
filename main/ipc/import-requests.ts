import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { AppError } from '../../common/app-error'
import { importRequests, remoteParserRequests } from '../../common/ipc/requests-knowledge'
import type { FailedImport, ImportBatchResult } from '../../common/knowledge-records'
import type { IpcRegistry } from '../../runtime/types'
import { log } from '../base/log'
import { describeImportFailure } from '../knowledge/import/import-failure'
import type { Imports } from '../knowledge/import/imports'
import { RemoteParserClient } from '../knowledge/import/remote-parser-client'
import type { FileBatch } from '../knowledge/import/unfinished-imports'
import { admitChosenFile, validateImportFile } from './dialog-files'
import { registerRequests } from './register'

type Ipc = Pick<IpcRegistry, 'handle'>

export function registerImportRequests(ipc: Ipc, imports: Imports) {
  const { queueFor, importUrl, fetches, unfinished } = imports
  registerRequests(ipc, importRequests, {
    'knowledge:importFile': ({ brandId, filePath }) =>
      queueFor(brandId).importFile(admitChosenFile(filePath)),
    'knowledge:importBatch': batch => importBatch(imports, batch, admitChosenFile),
    'knowledge:listUnfinishedImports': () => unfinished.list(),
    'knowledge:resumeImport': ({ id }) => importBatch(imports, unfinished.find(id), validateImportFile, id),
    'knowledge:forgetImport': ({ id }) => unfinished.forget(id),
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
async function importBatch(
  { queueFor, unfinished }: Imports,
  batch: FileBatch,
  admit: (path: string) => void,
  id: string = randomUUID(),
): Promise<ImportBatchResult> {
  const { filePaths } = batch
  const queue = queueFor(batch.brandId, batch.targetDirPath)
  unfinished.begin(id, batch)
  function settle(paths: string[]) {
    try {
      unfinished.settle(id, paths)
    } catch (error) {
      log.warn('[IPC] The next start will name settled files again:', error)
    }
  }
  const importFile = async (path: string) => {
    admit(path)
    const item = await queue.importFile(path, ([document]) => unfinished.noteNaming(id, path, document))
    settle([path])
    return item
  }
  const outcomes = await Promise.allSettled(filePaths.map(importFile))
  settle(filePaths)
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
