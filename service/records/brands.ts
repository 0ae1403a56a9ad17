import type { Database } from 'better-sqlite3'
import { z } from 'zod'
import type { Authenticate } from '../accounts/api'
import { jsonBody, ok, type Routes } from '../http/call'

const brandSchema = z.object({
  brand_id: z.string().min(1),
  brand_name: z.string(),
  /** "pending_claim": diagnosed on the web site and not yet created in the application. */
  status: z.string(),
  website_url: z.string().nullable(),
  analysis_status: z.string().nullish(),
})
export type ServiceBrand = z.infer<typeof brandSchema>
const syncSchema = z.object({ brands: z.array(brandSchema) })

/** The service's copy of each account's brand list. */
export class Brands {
  readonly #db: Database

  constructor(db: Database) {
    this.#db = db
    db.exec(`
      CREATE TABLE IF NOT EXISTS brands (
        account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
        brand_id TEXT NOT NULL,
        position INTEGER NOT NULL,
        brand_name TEXT NOT NULL,
        status TEXT NOT NULL,
        website_url TEXT,
        analysis_status TEXT,
        PRIMARY KEY (account_id, brand_id)
      )
    `)
  }

  list(accountId: string): ServiceBrand[] {
    return this.#db
      .prepare<[string], ServiceBrand>(`
        SELECT brand_id, brand_name, status, website_url, analysis_status
        FROM brands WHERE account_id = ?
        ORDER BY status != 'pending_claim', position
      `)
      .all(accountId)
  }

  /**
   * Accounts on one computer share its brands, but the list of an account that has just signed in is only filled at
   * the next push. Until then the name comes from another account's list.
   */
  findName(brandId: string, accountId: string): string | undefined {
    return this.#db
      .prepare<[string, string], string>(
        'SELECT brand_name FROM brands WHERE brand_id = ? ORDER BY account_id = ? DESC LIMIT 1',
      )
      .pluck()
      .get(brandId, accountId)
  }

  /** Replaces the account's list. Brands that are still waiting to be claimed are kept. */
  replace(accountId: string, brands: ServiceBrand[]) {
    this.#db.transaction(() => {
      this.#db.prepare("DELETE FROM brands WHERE account_id = ? AND status != 'pending_claim'").run(accountId)
      for (const [position, brand] of brands.entries()) this.put(accountId, brand, position)
    })()
  }

  put(accountId: string, brand: ServiceBrand, position = 0) {
    const { brand_id, brand_name, status, website_url, analysis_status = null } = brand
    this.#db
      .prepare('INSERT OR REPLACE INTO brands VALUES (?, ?, ?, ?, ?, ?, ?)')
      .run(accountId, brand_id, position, brand_name, status, website_url, analysis_status)
  }
}

export const brandRoutes = (authenticate: Authenticate, brands: Brands): Routes => ({
  'GET /api/v1/brands': authenticate(({ url }, { account }) => {
    const page = positive(url.searchParams.get('page'), 1)
    const pageSize = Math.min(positive(url.searchParams.get('page_size'), 20), 100)
    const all = brands.list(account.id)
    const items = all.slice((page - 1) * pageSize, page * pageSize)
    return ok({ items, total: all.length, page, page_size: pageSize })
  }),

  'POST /api/v1/brands/sync': authenticate((call, { account }) => {
    brands.replace(account.id, jsonBody(call, syncSchema).brands)
    return ok(null)
  }),
})

const positive = (text: string | null, otherwise: number) => {
  const value = Number(text)
  return Number.isInteger(value) && value > 0 ? value : otherwise
}
