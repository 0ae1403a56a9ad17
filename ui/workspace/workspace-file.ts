import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'
import { inTurn } from './in-turn'

interface BrandWorkspaceEntry {
  brandId: string
  /** The most recently active conversation. */
  activeThreadId: string
  /** ISO 8601, UTC. */
  lastOpenedAt: string
}

interface WorkspaceFile {
  workspaces: Record<string, BrandWorkspaceEntry>
  lastActiveBrandId?: string
}

export const workspaceFileOf = (accountId: string) => `accounts/${accountId}/workspace-store.json`

/** Stores an account's most recently opened brand and each brand's most recent conversation. */
export class LocalWorkspaceStore {
  constructor(private readonly filePath: string) {}

  async load(): Promise<WorkspaceFile> {
    const content = unwrapIpcResult(await desktopAPI.workspaceStore.read(this.filePath))
    const { workspaces, lastActiveBrandId } = (content ?? {}) as Partial<WorkspaceFile>
    return workspaces ? { workspaces, lastActiveBrandId } : { workspaces: {} }
  }

  async save(file: WorkspaceFile) {
    unwrapIpcResult(await desktopAPI.workspaceStore.write(this.filePath, file))
  }

  getWorkspace = async (brandId: string): Promise<BrandWorkspaceEntry | undefined> =>
    (await this.load()).workspaces[brandId]

  getLastActiveBrandId = async () => (await this.load()).lastActiveBrandId

  setLastActiveBrandId = (brandId: string) => this.#change(file => ({ ...file, lastActiveBrandId: brandId }))

  updateActiveThread = (brandId: string, threadId: string) =>
    this.#change(({ workspaces }) => ({
      workspaces: {
        ...workspaces,
        [brandId]: { brandId, activeThreadId: threadId, lastOpenedAt: new Date().toISOString() },
      },
      lastActiveBrandId: brandId,
    }))

  /** Nothing is written when the file could not be read. */
  #change(next: (file: WorkspaceFile) => WorkspaceFile): Promise<void> {
    return inTurn(this.filePath, async () => this.save(next(await this.load())))
  }
}
