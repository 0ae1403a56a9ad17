import { readdir, rm } from 'node:fs/promises'
import type { z } from 'zod'
import {
  type Brand,
  type brandClaimCreateSchema,
  type brandUpdateSchema,
  SYSTEM_BRAND_ID,
} from '../../common/schemas/brands'
import type { ScheduledTasks } from '../agent-host/scheduled-tasks'
import { log } from '../base/log'
import { getAccountsDir, getBrandAgentDir, getBrandDir } from '../base/user-data'
import type { BrandRepo } from '../db/brand-repo'
import { seedBrandDirs } from '../materials/folders'
import type { BrandSyncService } from './brand-sync'

interface Dependencies {
  userDataDir: string
  repo: BrandRepo
  tasks: ScheduledTasks
  sync: Pick<BrandSyncService, 'syncAll'>
  /** Resolves once all agent workers of the brand have stopped. */
  stopWorkers(brandId: string): Promise<void>
}

/** Manages the user's brands together with their folders, their scheduled tasks and their copies on the service. */
export class Brands {
  constructor(private readonly dependencies: Dependencies) {}

  list(): Brand[] {
    return this.dependencies.repo
      .list()
      .filter(({ id, status }) => id !== SYSTEM_BRAND_ID && status !== 'archived')
  }

  create({ id, source: _, ...fields }: z.output<typeof brandClaimCreateSchema>): Brand {
    const { repo, userDataDir, tasks, sync } = this.dependencies
    const brand = repo.create({ enabled_platforms: [], ...fields }, { id })
    seedBrandDirs(userDataDir, brand.id)
    tasks.createDefaults(brand.id)
    void sync.syncAll()
    return brand
  }

  update(id: string, fields: z.output<typeof brandUpdateSchema>): Brand {
    const brand = this.dependencies.repo.update(id, fields)
    if (fields.status === 'archived') {
      void this.dependencies.sync.syncAll()
      // Its scheduled runs end with their workers and release the browser.
      void this.dependencies.stopWorkers(id)
    }
    return brand
  }

  /** Stops the agent workers first, because they hold databases open in the brand's folders. */
  async delete(id: string) {
    const { repo, userDataDir, tasks, stopWorkers, sync } = this.dependencies
    // No new agent starts for an archived brand.
    if (repo.find(id)) repo.update(id, { status: 'archived' })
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
