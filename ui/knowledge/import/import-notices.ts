import { toast } from 'sonner'
import type { UnfinishedImport } from '../../../common/knowledge-records'
import { desktopAPI } from '../../bridge'
import { getIpcErrorMessage } from '../../requests/error-texts'
import { text } from '../../texts'
import { noteUnfinished, unfinishedImports } from '../../viewers/editing/unsaved-files'
import { knowledgeApi } from '../knowledge-api'
import type { BatchOutcome } from './use-file-import'

const t = text('workspace')

const lines = (names: string[]) => ({
  description: names.join('\n'),
  classNames: { description: 'whitespace-pre-line max-h-60 overflow-y-auto' },
  duration: Number.POSITIVE_INFINITY,
})

/** Tells how a batch has ended that no dialog shows. */
export function tellOutcome({ summary, failures }: Pick<BatchOutcome, 'summary' | 'failures'>) {
  const outcome = t('knowledge.import.batch.summary', summary)
  if (summary.failed) toast.warning(outcome, { ...lines(failures), closeButton: true })
  else toast.success(outcome)
}

/** Names the files that were not imported because the application ended, and offers to import them. */
export function tellOfUnfinishedImports() {
  desktopAPI.knowledge
    .listUnfinishedImports()
    .then(({ data = [] }) => data.forEach(tellOfUnfinished))
    .catch(error => console.error('[Knowledge] The unfinished imports could not be read:', error))
}

const tellOfUnfinished = ({ id, fileNames }: UnfinishedImport) =>
  toast.warning(`上次有 ${fileNames.length} 个文件没有导入`, {
    ...lines(fileNames),
    id,
    action: { label: '继续导入', onClick: () => void resume(id) },
    cancel: { label: '不再导入', onClick: () => void desktopAPI.knowledge.forgetImport({ id }) },
  })

async function resume(id: string) {
  const importing = knowledgeApi
    .resumeImport({ id })
    .catch(error => console.error('[Knowledge] The import could not be resumed:', error))
  noteUnfinished(unfinishedImports, importing)
  const notice = toast.loading(t('knowledge.import.batch.importing'))
  const batch = await importing
  toast.dismiss(notice)
  if (!batch) return
  const { succeededTasks, failedTasks } = batch
  tellOutcome({
    summary: { success: succeededTasks.length, failed: failedTasks.length },
    failures: failedTasks.map(({ identifier, error }) => `${identifier}: ${getIpcErrorMessage(error)}`),
  })
}
