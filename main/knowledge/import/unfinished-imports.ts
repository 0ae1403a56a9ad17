import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { AppError } from '../../../common/app-error'
import type { WindowEvents } from '../../../common/ipc/events'
import { followMoves, type KnowledgePath } from '../../../common/knowledge-path'
import type { UnfinishedImport } from '../../../common/knowledge-records'
import type { AppSettingsRepo } from '../../db/app-settings-repo'
import type { BrandRepo } from '../../db/brand-repo'

const KEY_PREFIX = 'file_import_'

export interface FileBatch {
  brandId: string
  /** The files that are neither stored nor reported to the user as refused. */
  filePaths: string[]
  targetDirPath?: KnowledgePath
}

/** Stores which files are still to be imported, so that the next start can name them after a crash. */
export class UnfinishedImports {
  readonly #running = new Set<string>()

  constructor(
    private readonly settings: AppSettingsRepo,
    private readonly brands: Pick<BrandRepo, 'find'>,
  ) {}

  /** Lists what earlier runs of the application have left. */
  list(): UnfinishedImport[] {
    return this.settings
      .keysStartingWith(KEY_PREFIX)
      .map(key => key.slice(KEY_PREFIX.length))
      .filter(id => !this.#running.has(id))
      .flatMap(id => {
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
  #read(id: string): FileBatch | undefined {
    const batch: FileBatch | null = JSON.parse(this.settings.get(KEY_PREFIX + id) ?? 'null')
    const brand = batch && this.brands.find(batch.brandId)
    return brand && brand.status !== 'archived' ? batch : undefined
  }

  /** Returns a function that must be called with each file that is stored, and with the others once the user knows. */
  begin({ filePaths, ...target }: FileBatch, id: string = randomUUID()) {
    const left = new Set(filePaths)
    this.#running.add(id)
    this.#store(id, { ...target, filePaths })
    return (paths: string[]) => {
      if (!paths.filter(path => left.delete(path)).length) return
      if (left.size) this.#store(id, { filePaths: [...left] })
      else this.forget(id)
    }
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

  #store(id: string, changes: Partial<FileBatch>) {
    const stored = JSON.parse(this.settings.get(KEY_PREFIX + id) ?? '{}')
    this.settings.set(KEY_PREFIX + id, JSON.stringify({ ...stored, ...changes }))
  }
}
