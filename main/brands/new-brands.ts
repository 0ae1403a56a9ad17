import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { AppError } from '../../common/app-error'
import type { BrandSetup } from '../../common/ipc/requests-brands'
import { parseJson } from '../../common/parse-json'
import { log } from '../base/log'
import { getBrandDir } from '../base/user-data'
import type { AppSettingsRepo } from '../db/app-settings-repo'
import { describeImportFailure } from '../knowledge/import/import-failure'
import { saveBrandLogo } from '../materials/brand-logo'

const KEY_PREFIX = 'new_brand:'

/** What is left to do for a new brand. It is stored with the brand's row, so that the next start can continue. */
interface StoredSetup extends Omit<BrandSetup, 'isImporting'> {
  /** The paths of the chosen files that are not in the knowledge base yet. */
  files: string[]
  /** Where the first of them is being stored, relative to the brand's folder. */
  targets?: string[]
}

/** What the user has chosen for a new brand. */
export interface BrandMaterial {
  /** A data URL. */
  logo?: string
  filePaths: string[]
  /** Throws if the user did not choose the file or if it cannot be imported. */
  admitFile(path: string): void
}

interface Dependencies {
  userDataDir: string
  settings: AppSettingsRepo
  /** Calls `beforeNaming` with the paths that the stored document will have, just before it gets them. */
  importFile(brandId: string, path: string, beforeNaming: (targets: string[]) => void): Promise<unknown>
}

/** Follows brands from their creation until their first analysis has been asked for. */
export class NewBrands {
  readonly #imports = new Map<string, Promise<void>>()

  constructor(private readonly dependencies: Dependencies) {}

  /** Stores the logo and notes the files to import. What fails is noted too and does not stop the creation. */
  add(brandId: string, { logo, filePaths, admitFile }: BrandMaterial) {
    const setup: StoredSetup = { files: [], failedFiles: [] }
    if (logo)
      try {
        saveBrandLogo(this.dependencies.userDataDir, brandId, logo)
      } catch (error) {
        log.error('[NewBrands] The logo could not be saved:', error)
        setup.hasLogoFailed = true
      }
    for (const path of filePaths)
      try {
        admitFile(path)
        setup.files.push(path)
      } catch (error) {
        setup.failedFiles.push(describeImportFailure(path, error))
      }
    this.#write(brandId, setup)
  }

  find(brandId: string): BrandSetup | null {
    const setup = this.#read(brandId)
    if (!setup) return null
    const { files, failedFiles, hasLogoFailed } = setup
    // Goes on after a failure that kept the progress from being stored, such as a full disk.
    void this.importFiles(brandId)
    return { isImporting: files.length > 0, failedFiles, hasLogoFailed }
  }

  remove(brandId: string) {
    this.dependencies.settings.delete(KEY_PREFIX + brandId)
  }

  /** Continues what an earlier run of the application left undone. */
  resume() {
    for (const key of this.dependencies.settings.keysStartingWith(KEY_PREFIX))
      void this.importFiles(key.slice(KEY_PREFIX.length))
  }

  /** Resolves once each file is in the knowledge base or has been refused. Never rejects. */
  importFiles(brandId: string): Promise<void> {
    let running = this.#imports.get(brandId)
    if (!running) {
      running = this.#importFiles(brandId)
        .catch(error => log.error(`[NewBrands] The import for brand ${brandId} was interrupted:`, error))
        .finally(() => this.#imports.delete(brandId))
      this.#imports.set(brandId, running)
    }
    return running
  }

  async #importFiles(brandId: string) {
    for (let setup = this.#read(brandId); setup?.files.length; setup = this.#read(brandId)) {
      const [path] = setup.files
      const failure = this.#isStored(brandId, setup) ? undefined : await this.#importFile(brandId, path)
      const current = this.#read(brandId)
      if (!current) return // The brand has been deleted.
      const { targets: _, files, failedFiles, ...rest } = current
      this.#write(brandId, {
        ...rest,
        files: files.slice(1),
        failedFiles: failure ? [...failedFiles, failure] : failedFiles,
      })
    }
  }

  async #importFile(brandId: string, path: string) {
    const noteTargets = (targets: string[]) => {
      const setup = this.#read(brandId)
      if (!setup) throw new AppError('aborted', 'The brand has been deleted')
      this.#write(brandId, { ...setup, targets })
    }
    try {
      // It may have been moved away since the user chose it.
      if (!existsSync(path)) throw new AppError('not_found', 'File not found', { resourceType: 'file' })
      await this.dependencies.importFile(brandId, path, noteTargets)
    } catch (error) {
      // The index of a stored document is repaired by its next check.
      if (!this.#isStored(brandId, this.#read(brandId))) return describeImportFailure(path, error)
    }
  }

  /** Returns whether the first file has been stored completely. Removes what an interrupted attempt has left. */
  #isStored(brandId: string, setup: StoredSetup | undefined) {
    if (!setup?.targets) return false
    const paths = setup.targets.map(target =>
      join(getBrandDir(this.dependencies.userDataDir, brandId), target),
    )
    if (paths.every(existsSync)) return true
    for (const path of paths) rmSync(path, { force: true })
    return false
  }

  #read = (brandId: string) =>
    parseJson(this.dependencies.settings.get(KEY_PREFIX + brandId) ?? '') as StoredSetup | undefined

  #write(brandId: string, setup: StoredSetup) {
    this.dependencies.settings.set(KEY_PREFIX + brandId, JSON.stringify(setup))
  }
}
