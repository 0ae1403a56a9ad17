import { basename } from 'node:path'
import { AppError } from '../../../common/app-error'
import type { WindowEvents } from '../../../common/ipc/events'
import { followMoves, type KnowledgePath } from '../../../common/knowledge-path'
import type { UnfinishedImport } from '../../../common/knowledge-records'
import type { AppSettingsRepo } from '../../db/app-settings-repo'
import type { BrandRepo } from '../../db/brand-repo'
import type { Knowledge } from '../knowledge'

const KEY_PREFIX = 'file_import_'

export interface FileBatch {
  brandId: string
  /** The files that are neither stored nor reported to the user as refused. */
  filePaths: string[]
  targetDirPath?: KnowledgePath
}

interface StoredBatch extends FileBatch {
  /** The file that is being stored, and the path that its document gets. */
  naming?: { filePath: string; document: KnowledgePath }
}

/** Stores which files are still to be imported, so that the next start can name them after a crash. */
export class UnfinishedImports {
  readonly #running = new Set<string>()

  constructor(
    private readonly settings: AppSettingsRepo,
    private readonly brands: Pick<BrandRepo, 'find'>,
    private readonly folderOf: Knowledge['folderOf'],
  ) {}

  /** Lists what earlier runs of the application have left. */
  list(): UnfinishedImport[] {
    return this.settings
      .keysStartingWith(KEY_PREFIX)
      .map(key => key.slice(KEY_PREFIX.length))
      .filter(id => !this.#running.has(id))
      .flatMap(id => {
        this.#settleNamed(id)
        const batch = this.#read(id)
        return batch ? { id, fileNames: batch.filePaths.map(path => basename(path)) } : []
      })
  }

  find(id: string): FileBatch {
    const batch = this.#read(id)
    if (!batch) throw new AppError('not_found', 'The import has ended')
    return batch
  }

  /** Returns nothing if the brand has been deleted since. */
  #read(id: string): StoredBatch | undefined {
    const batch: StoredBatch | null = JSON.parse(this.settings.get(KEY_PREFIX + id) ?? 'null')
    const brand = batch && this.brands.find(batch.brandId)
    return brand && brand.status !== 'archived' ? batch : undefined
  }

  begin(id: string, batch: FileBatch) {
    this.#running.add(id)
    this.#store(id, { ...batch, naming: undefined })
  }

  /** Must be called before a document appears, so that a crash leads neither to its loss nor to a second one. */
  noteNaming(id: string, filePath: string, document: KnowledgePath) {
    this.#store(id, { naming: { filePath, document } })
  }

  /** Must be called with each file that is stored, and with the others once the user knows. */
  settle(id: string, settled: string[]) {
    const filePaths = this.#read(id)?.filePaths.filter(path => !settled.includes(path))
    if (filePaths?.length) this.#store(id, { filePaths, naming: undefined })
    else this.forget(id)
  }

  /** The crash may have come after a document had got its name and before the file was settled. */
  #settleNamed(id: string) {
    const { brandId, naming } = this.#read(id) ?? {}
    if (!brandId || !naming) return
    this.settle(id, this.folderOf(brandId).has(naming.document) ? [naming.filePath] : [])
  }

  /** Lets the batches follow their folders, so that a renamed one is not created again. */
  follow({ brandId, moves }: WindowEvents['knowledge:moved']) {
    for (const key of this.settings.keysStartingWith(KEY_PREFIX)) {
      const id = key.slice(KEY_PREFIX.length)
      const batch = this.#read(id)
      const folder = batch?.brandId === brandId && batch.targetDirPath
      const targetDirPath = folder && followMoves(folder, moves)
      if (targetDirPath && targetDirPath !== folder) this.#store(id, { targetDirPath })
    }
  }

  forget(id: string) {
    this.settings.delete(KEY_PREFIX + id)
  }

  #store(id: string, changes: Partial<StoredBatch>) {
    const stored = JSON.parse(this.settings.get(KEY_PREFIX + id) ?? '{}')
    this.settings.set(KEY_PREFIX + id, JSON.stringify({ ...stored, ...changes }))
  }
}
