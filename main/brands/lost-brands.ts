import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { uuidForm } from '../../common/uuid'
import { getActiveAccountId } from '../accounts/active-account'
import { serviceAddress } from '../accounts/service-address'
import { authenticatedFetchJson } from '../accounts/service-client'
import { log } from '../base/log'
import { getMaterialsDir } from '../base/user-data'
import { BrandRepo } from '../db/brand-repo'

const TIMEOUT_MS = 5000

interface ListedBrand {
  brand_id: string
  brand_name: string
  status: string
  website_url: string | null
}

/**
 * Brings back the brands that the database has lost, because it was restored from a backup or begun anew. Their folders
 * still hold their documents, and the service's copy of the brand list has their names.
 */
export class LostBrands {
  /** The account whose list has been searched already. */
  #searched: string | null = null

  constructor(
    private readonly db: Database,
    private readonly userDataDir: string,
  ) {}

  get mayExist() {
    const accountId = getActiveAccountId(this.userDataDir)
    return accountId !== null && accountId !== this.#searched && this.#findFolders().length > 0
  }

  async bringBack() {
    const accountId = getActiveAccountId(this.userDataDir)!
    const { data } = await authenticatedFetchJson<{ data?: { items?: ListedBrand[] } }>(
      serviceAddress('/api/v1/brands?page_size=100'),
      { accountId, userDataPath: this.userDataDir, timeoutMs: TIMEOUT_MS },
    )
    this.db.transaction(() => this.#apply(data?.items ?? []))()
    this.#searched = accountId
  }

  #apply(listed: ListedBrand[]) {
    const repo = new BrandRepo(this.db)
    // The user may have deleted a brand since the backup and given its name to another one.
    for (const { brand_id: id, brand_name: name, status } of listed)
      if (status === 'archived' && repo.find(id)) repo.update(id, { name, status })

    const lost = this.#findFolders()
    const names = new Set(repo.list().map(brand => brand.name.toLowerCase()))
    for (const { brand_id: id, brand_name, status, website_url } of listed) {
      if (status !== 'active' || !lost.includes(id)) continue
      const name = names.has(brand_name.toLowerCase()) ? `${brand_name}（找回）` : brand_name
      repo.create({ name, website_urls: website_url ? [website_url] : [] }, { id })
      log.warn(`[LostBrands] Brought back the brand "${name}" (${id})`)
    }
  }

  /** Returns the ids of the brands that have a folder and no record. */
  #findFolders() {
    const folder = join(getMaterialsDir(this.userDataDir), 'brands')
    const repo = new BrandRepo(this.db)
    return existsSync(folder) ? readdirSync(folder).filter(id => uuidForm.test(id) && !repo.find(id)) : []
  }
}
