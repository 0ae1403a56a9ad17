import { readdir, rm } from 'node:fs/promises'
import type { Database } from 'better-sqlite3'
import type { z } from 'zod'
import {
  type Brand,
  type brandClaimCreateSchema,
  type brandUpdateSchema,
  SYSTEM_BRAND_ID,
} from '../../common/schemas/brands'
import { forgetUnsentInput } from '../accounts/unsent-input'
import type { ScheduledTasks } from '../agent-host/scheduled-tasks'
import { log } from '../base/log'
import { getAccountsDir, getBrandAgentDir, getBrandDir } from '../base/user-data'
import type { BrandRepo } from '../db/brand-repo'
import { seedBrandDirs } from '../materials/folders'
import type { BrandSyncService } from './brand-sync'
import type { BrandMaterial, NewBrands } from './new-brands'

interface Dependencies {
  db: Database
  userDataDir: string
  repo: BrandRepo
  tasks: ScheduledTasks
  newBrands: NewBrands
  sync: Pick<BrandSyncService, 'syncAll' | 'lostBrands'>
  /** Resolves once all agent workers of the brand have stopped. */
  stopWorkers(brandId: string): Promise<void>
}

/** Manages the user's brands together with their folders, their scheduled tasks and their copies on the service. */
export class Brands {
  constructor(private readonly dependencies: Dependencies) {}

  async list(): Promise<Brand[]> {
    const { repo, sync } = this.dependencies
    if (sync.lostBrands.mayExist)
      await sync.lostBrands
        .bringBack()
        .catch(error => log.warn('[Brands] Lost brands could not be brought back yet:', error))
    return repo.list().filter(({ id, status }) => id !== SYSTEM_BRAND_ID && status !== 'archived')
  }

  /** Creates the brand with its folders and tasks, or nothing. Resolves once its material is imported. */
  async create(
    { id, source: _, ...fields }: z.output<typeof brandClaimCreateSchema>,
    material?: BrandMaterial,
  ): Promise<Brand> {
    const { db, repo, userDataDir, tasks, newBrands, sync } = this.dependencies
    const { brand, startTasks } = db.transaction(() => {
      const brand = repo.create({ enabled_platforms: [], ...fields }, { id })
      const startTasks = tasks.createDefaults(brand.id)
      seedBrandDirs(userDataDir, brand.id)
      if (material) newBrands.add(brand.id, material)
      return { brand, startTasks }
    })()
    startTasks()
    void sync.syncAll()
    await newBrands.importFiles(brand.id)
    // The user may have renamed or deleted the brand in the meantime.
    return repo.get(brand.id)
  }

  update(id: string, fields: z.output<typeof brandUpdateSchema>): Brand {
    const brand = this.dependencies.repo.update(id, fields)
    if (fields.status === 'archived') {
      // The next start would go on importing its files.
      this.dependencies.newBrands.remove(id)
      forgetUnsentInput(this.dependencies.userDataDir, id)
      void this.dependencies.sync.syncAll()
      // Its scheduled run ends with its worker.
      void this.dependencies.stopWorkers(id)
    }
    return brand
  }

  /** Stops the agent workers first, because they hold databases open in the brand's folders. */
  async delete(id: string) {
    const { repo, userDataDir, tasks, newBrands, stopWorkers, sync } = this.dependencies
    forgetUnsentInput(userDataDir, id)
    // No new agent starts for an archived brand.
    if (repo.find(id)) repo.update(id, { status: 'archived' })
    newBrands.remove(id)
    tasks.pauseAll(id)
    await stopWorkers(id)
    const folder = getBrandDir(userDataDir, id)
    await removeFolder(folder, `Failed to delete materials directory: ${folder}`)
    const accounts = await readdir(getAccountsDir(userDataDir), { withFileTypes: true }).catch(() => [])
    for (const account of accounts)
      if (account.isDirectory())
        await removeFolder(
          getBrandAgentDir(userDataDir, account.name, id),
          `Failed to delete account database directories for brand: ${id}`,
        )
    await repo.deleteInSlices(id)
    void sync.syncAll()
  }
}

async function removeFolder(folder: string, complaint: string) {
  try {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 })
  } catch (error) {
    log.error(`[brands:delete] ${complaint}`, error)
  }
}
