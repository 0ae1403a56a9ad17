import type { IpcResult } from '../../common/ipc/request'
import type {
  GlobalSearchReply,
  ImportBatchResult,
  KnowledgeHit,
  KnowledgeTreeNode,
  MoveResult,
} from '../../common/knowledge-records'
import type { KnowledgeItem } from '../../common/schemas/knowledge-items'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

type KnowledgeMethod = keyof typeof desktopAPI.knowledge
type Done = { success: true }
type InBrand<T = object> = { brandId: string } & T
type Resolution = { conflictResolution?: 'cancel' | 'keepBoth' | 'overwrite' }

const request =
  <Input, Output>(method: KnowledgeMethod, { silent = false } = {}) =>
  async (input: Input): Promise<Output> =>
    unwrapIpcResult((await desktopAPI.knowledge[method](input)) as IpcResult<Output>, { silent })

const search = request<InBrand<{ query: string; tags?: string[]; limit?: number }>, KnowledgeHit[]>('search')

/** A brand's knowledge base. A failure is shown, reported and thrown. */
export const knowledgeApi = {
  get: request<{ id: string }, KnowledgeItem>('get'),
  getTree: request<InBrand, KnowledgeTreeNode[]>('getTree'),
  getByPath: request<InBrand<{ filePath: string }>, KnowledgeItem | null>('getByPath'),
  search: ({ brand_id, ...query }: { brand_id: string; query: string; tags?: string[]; limit?: number }) =>
    search({ brandId: brand_id, ...query }),

  create: request<
    { brand_id: string; item_type: 'text'; title: string; file_path: string; content?: string },
    KnowledgeItem
  >('create'),
  delete: request<InBrand<{ id: string }>, Done>('delete'),
  renameItem: request<
    InBrand<{ id: string; newTitle: string; newFileName: string; updatedAt?: string }>,
    KnowledgeItem
  >('renameItem'),
  moveItem: request<
    InBrand<{ id: string; targetDirPath: string; updatedAt?: string } & Resolution>,
    MoveResult
  >('moveItem'),

  createDirectory: request<InBrand<{ dirPath: string }>, Done>('createDirectory'),
  deleteDirectory: request<InBrand<{ dirPath: string }>, Done>('deleteDirectory'),
  renameDirectory: request<InBrand<{ oldDirPath: string; newDirPath: string }>, Done>('renameDirectory'),
  moveDirectory: request<InBrand<{ dirPath: string; targetDirPath: string } & Resolution>, MoveResult>(
    'moveDirectory',
  ),

  async importFile(input: InBrand<{ filePath: string }>) {
    console.info('[KB:API] importFile', JSON.stringify(input))
    const reply = await desktopAPI.knowledge.importFile(input).catch(error => {
      console.error('[KB:API] importFile failed:', error)
      throw error
    })
    console.info('[KB:API] importFile reply:', reply)
    return unwrapIpcResult(reply as IpcResult<KnowledgeItem>)
  },
  /** The files are imported one after another; one that fails doesn't stop the others. */
  importBatch: request<InBrand<{ filePaths: string[]; targetDirPath?: string }>, ImportBatchResult>(
    'importBatch',
  ),
  importUrl: request<InBrand<{ url: string; targetDirPath: string; requestId: string }>, KnowledgeItem>(
    'importUrl',
  ),
  /** The user's own doing: nothing is shown. */
  cancelImportUrl: request<{ requestId: string }, void>('cancelImportUrl', { silent: true }),
  rebuildIndex: request<InBrand, Done>('rebuildIndex'),

  /** Finds lines in all files. Never throws: what went wrong is part of the answer. */
  async globalSearch(
    input: InBrand<{
      query: string
      caseSensitive: boolean
      wholeWord: boolean
      useRegex: boolean
      limit?: number
      searchId: string
    }>,
  ): Promise<GlobalSearchReply> {
    const { data, error } = (await desktopAPI.knowledge.globalSearch(input)) as IpcResult<GlobalSearchReply>
    if (error) return { success: false, error: error.message }
    return data ?? { success: false, error: 'Empty response' }
  },
}
