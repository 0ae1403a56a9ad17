import type { IpcResult } from '../../common/ipc/request'
import type { GlobalSearchReply } from '../../common/knowledge-records'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

type Methods = typeof desktopAPI.knowledge
type Input<Name extends keyof Methods> = Parameters<Methods[Name]>[0]

/** The method is looked up at each call, because the bridge does not exist yet when this module loads in a test. */
const request =
  <In, Out>(pick: (methods: Methods) => (input: In) => Promise<IpcResult<Out>>, { silent = false } = {}) =>
  async (input: In): Promise<Out> =>
    unwrapIpcResult(await pick(desktopAPI.knowledge)(input), { silent })

const get = request(methods => methods.get)
const search = request(methods => methods.search)

/** Requests for a brand's knowledge base. Errors are shown, reported and thrown. */
export const knowledgeApi = {
  /** The brand is required here, since the same id names a document in many brands. */
  get: (input: Required<Input<'get'>>) => get(input),
  getTree: request(methods => methods.getTree),
  getByPath: request(methods => methods.getByPath),
  search: ({ brand_id, ...query }: { brand_id: string } & Omit<Input<'search'>, 'brandId'>) =>
    search({ brandId: brand_id, ...query }),

  /** The callers of these two show their own failure text. */
  create: request(methods => methods.create, { silent: true }),
  delete: request(methods => methods.delete, { silent: true }),
  renameItem: request(methods => methods.renameItem),
  moveItem: request(methods => methods.moveItem),

  createDirectory: request(methods => methods.createDirectory),
  deleteDirectory: request(methods => methods.deleteDirectory),
  renameDirectory: request(methods => methods.renameDirectory),
  moveDirectory: request(methods => methods.moveDirectory),

  async importFile(input: Input<'importFile'>) {
    console.info('[KB:API] importFile', JSON.stringify(input))
    const reply = await desktopAPI.knowledge.importFile(input).catch(error => {
      console.error('[KB:API] importFile failed:', error)
      throw error
    })
    console.info('[KB:API] importFile reply:', reply)
    return unwrapIpcResult(reply)
  },
  /** The files are imported one after another; one that fails doesn't stop the others. */
  importBatch: request(methods => methods.importBatch),
  resumeImport: request(methods => methods.resumeImport),
  importUrl: request(methods => methods.importUrl),
  /** The user asked for this, so a failure is not shown. */
  cancelImportUrl: request(methods => methods.cancelImportUrl, { silent: true }),

  rebuildIndex: request(methods => methods.rebuildIndex),
  /** Runs in the background, so a failure is not shown. */
  syncFileChange: request(methods => methods.syncFileChange, { silent: true }),

  /** Finds lines in all files. Never throws: a failure is part of the reply. */
  async globalSearch(input: Input<'globalSearch'>): Promise<GlobalSearchReply> {
    const { data, error } = await desktopAPI.knowledge.globalSearch(input)
    if (error) return { success: false, error: error.message }
    return data ?? { success: false, error: 'Empty response' }
  },
}
