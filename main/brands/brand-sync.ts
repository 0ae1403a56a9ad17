import { setTimeout as delay } from 'node:timers/promises'
import type { Database } from 'better-sqlite3'
import { parseJson } from '../../common/parse-json'
import { type Brand, SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { setting } from '../../common/settings'
import { fieldsOf } from '../../common/unknown-values'
import { getActiveAccountId } from '../accounts/active-account'
import { loggingFetch } from '../accounts/request-log'
import { getUsableAccessToken } from '../accounts/token-refresh'
import { TokenStore } from '../accounts/token-store'
import { log } from '../base/log'
import { getUserDataDir } from '../base/user-data'
import { BrandRepo } from '../db/brand-repo'
import { LostBrands } from './lost-brands'

const ATTEMPTS = 2
const PAUSE_MS = 500
const TIMEOUT_MS = 15_000

/**
 * Keeps the service's copy of the brand list up to date. Each push sends the whole list and replaces the previous
 * one.
 */
export class BrandSyncService {
  #pushInFlight?: Promise<boolean>
  /** The account and the list that were last sent to the service, serialized. */
  #sent = ''
  readonly lostBrands: LostBrands

  constructor(
    private readonly db: Database,
    private readonly findAccountId: (userDataDir: string) => string | null = getActiveAccountId,
    private readonly userDataDir = getUserDataDir(),
  ) {
    this.lostBrands = new LostBrands(db, userDataDir)
  }

  /** Pushes the list and returns whether that succeeded. Calls made during a push share its result. */
  syncAll(): Promise<boolean> {
    this.#pushInFlight ??= this.#push().finally(() => (this.#pushInFlight = undefined))
    return this.#pushInFlight
  }

  /** Pushes the list if the service does not have its present state, for example after a rename. */
  syncChanges() {
    if (!this.#hasSentAll()) void this.syncAll()
  }

  async #push(): Promise<boolean> {
    for (let attempt = 1; ; attempt++) {
      // Callers that changed a brand during this push are waiting on it, so push again until their changes are sent.
      if (await this.#attempt()) return this.#hasSentAll() || this.#push()
      if (attempt === ATTEMPTS) {
        this.#sent = ''
        return false
      }
      await delay(PAUSE_MS)
    }
  }

  #hasSentAll() {
    try {
      return JSON.stringify(this.#readPresent()) === this.#sent
    } catch {
      return true // The database has been closed.
    }
  }

  #readPresent() {
    const brands = new BrandRepo(this.db).list().filter(({ id }) => id !== SYSTEM_BRAND_ID)
    return { accountId: this.findAccountId(this.userDataDir), brands: brands.map(toServiceBrand) }
  }

  async #attempt(): Promise<boolean> {
    try {
      // The push replaces the list in which they are found.
      if (this.lostBrands.mayExist) await this.lostBrands.bringBack()
      const present = this.#readPresent()
      this.#sent = JSON.stringify(present)
      const { accountId, brands } = present
      if (!accountId) return false
      const tokenStore = new TokenStore(this.userDataDir, accountId)
      const token = await getUsableAccessToken({ accountId, tokenStore })
      if (!token) {
        log.warn('[BrandSyncService] No access token, sync skipped')
        return false
      }

      const reply = await send(token, brands)
      if (reply.ok) return true
      const { status } = reply
      const text = await textOf(reply)
      if (!isSchemaValidationError(status, text)) {
        log.warn(`[BrandSyncService] Sync failed with ${status}, will retry on next sync:`, text)
        return false
      }

      log.warn(
        `[BrandSyncService] Sync rejected as schema validation failure (${status}), retrying without analysis_status (D6 fallback):`,
        text,
      )
      const reducedReply = await send(
        token,
        brands.map(brand => ({ ...brand, analysis_status: undefined })),
      )
      if (reducedReply.ok) return true
      log.warn(
        `[BrandSyncService] Degraded sync also failed with ${reducedReply.status}, will retry on next sync:`,
        await textOf(reducedReply),
      )
    } catch (error) {
      log.warn('[BrandSyncService] Sync failed, will retry on next sync:', error)
    }
    return false
  }
}

const toServiceBrand = (brand: Brand) => ({
  brand_id: brand.id,
  brand_name: brand.name,
  status: brand.status || 'active',
  website_url: brand.website_urls[0] ?? null,
  analysis_status: brand.workflow_status,
})

function send(token: string, brands: object[]) {
  const json = { brands }
  return loggingFetch(`${setting('serviceUrl').replace(/\/$/, '')}/api/v1/brands/sync`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: JSON.stringify(json),
    json,
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
}

const textOf = (reply: Response) => reply.text().catch(() => '')

/** Returns whether the service rejected the records' format, as it does when it does not know all of their fields. */
export function isSchemaValidationError(status: number, bodyText: string) {
  if (status !== 400) return status === 422
  return Array.isArray(fieldsOf(parseJson(bodyText)).detail)
}
