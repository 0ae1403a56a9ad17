import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import { AppError } from '../../../common/app-error'
import type { KnowledgePath } from '../../../common/knowledge-path'
import type { UnfinishedImport } from '../../../common/knowledge-records'
import type { AppSettingsRepo } from '../../db/app-settings-repo'

const KEY_PREFIX = 'file_import_'

export interface FileBatch {
  brandId: string
  /** The files whose outcome is unknown. */
  filePaths: string[]
  targetDirPath?: KnowledgePath
}

/** Stores which files are still to be imported, so that the next start can name them after a crash. */
export class UnfinishedImports {
  readonly #running = new Set<string>()

  constructor(private readonly settings: AppSettingsRepo) {}

  /** Lists what earlier runs of the application have left. */
  list(): UnfinishedImport[] {
    return this.settings
      .keysStartingWith(KEY_PREFIX)
      .map(key => key.slice(KEY_PREFIX.length))
      .filter(id => !this.#running.has(id))
      .map(id => ({ id, fileNames: this.find(id).filePaths.map(path => basename(path)) }))
  }

  find(id: string): FileBatch {
    const stored = this.settings.get(KEY_PREFIX + id)
    if (!stored) throw new AppError('not_found', 'The import has ended')
    return JSON.parse(stored)
  }

  /** Returns a function that must be called with each file once its outcome is known. */
  begin({ filePaths, ...target }: FileBatch, id: string = randomUUID()) {
    const left = new Set(filePaths)
    const store = () =>
      this.settings.set(KEY_PREFIX + id, JSON.stringify({ ...target, filePaths: [...left] }))
    this.#running.add(id)
    store()
    return (path: string) => {
      if (!left.delete(path)) return
      if (left.size) store()
      else this.forget(id)
    }
  }

  forget(id: string) {
    this.settings.delete(KEY_PREFIX + id)
  }
}
