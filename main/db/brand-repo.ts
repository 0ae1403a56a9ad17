import { setImmediate } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import { type Brand, SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { BaseRepository, given } from './base-repository'

const ANSWERS_PER_SLICE = 50
/** Deleting a reference looks up its matches, which have no index. This temporary one speeds up a brand's deletion. */
const CREATE_MATCH_INDEX =
  'CREATE INDEX IF NOT EXISTS matches_by_reference ON geo_article_publish_matches (search_result_ref_id)'

export class BrandRepo extends BaseRepository<Brand> {
  protected readonly tableName = 'brands'
  protected override readonly booleanFields = ['is_favorite', 'platforms_initialized']
  protected override readonly listFields = ['website_urls', 'aliases', 'keywords', 'enabled_platforms']

  /** Lists all brands, newest first, including archived ones and the system brand. */
  override list(): Brand[] {
    return this.all('SELECT * FROM brands ORDER BY created_at DESC, rowid DESC')
  }

  /** Creates a brand. Pass an id to keep the one that the service already uses for it. */
  create(fields: Partial<Brand> & { name: string }, { id = this.generateId() }: { id?: string } = {}): Brand {
    this.#requireFreeName(fields.name)
    const now = this.now()
    this.insert({ ...given(fields), id, created_at: now, updated_at: now })
    return this.get(id)
  }

  /** Creates the system brand, which owns records without a brand. A user's brand may already have its name. */
  ensureSystemBrand() {
    const find = this.prepare('SELECT 1 FROM brands WHERE id = ?')
    const insert = this.prepare(
      'INSERT OR IGNORE INTO brands (id, name, created_at, updated_at) VALUES (?, ?, ?, ?)',
    )
    const now = this.now()
    for (let number = 1; !find.get(SYSTEM_BRAND_ID); number++)
      insert.run(SYSTEM_BRAND_ID, number === 1 ? '系统' : `系统 ${number}`, now, now)
  }

  update(id: string, fields: Partial<Brand>): Brand {
    this.get(id)
    if (fields.name !== undefined) this.#requireFreeName(fields.name, id)
    this.write(id, { ...given(fields), updated_at: this.now() })
    return this.get(id)
  }

  /** The table refuses a taken name too, but with an error that tells the user nothing. */
  #requireFreeName(name: string, ownId = '') {
    const taken = this.prepare(
      "SELECT 1 FROM brands WHERE name = ? COLLATE NOCASE AND status <> 'archived' AND id <> ?",
    )
    if (taken.get(name, ownId)) throw new AppError('constraint', '品牌名称已存在')
  }

  /** Deletes the brand's answers in slices before the brand itself, so that other requests are served meanwhile. */
  async deleteInSlices(id: string) {
    this.get(id)
    const deleteSlice = this.prepare(
      'DELETE FROM search_results WHERE rowid IN (SELECT rowid FROM search_results WHERE brand_id = ? LIMIT ?)',
    )
    this.db.exec(CREATE_MATCH_INDEX)
    while (deleteSlice.run(id, ANSWERS_PER_SLICE).changes) await setImmediate()
    this.delete(id)
  }

  override delete(id: string) {
    this.db.transaction(() => {
      // The full-text index has no foreign key, so delete its rows first, while their source content still exists.
      this.prepare(
        `DELETE FROM knowledge_chunks_fts WHERE rowid IN (
          SELECT knowledge_chunks.rowid FROM knowledge_chunks
          JOIN knowledge_items ON knowledge_items.id = knowledge_item_id
          WHERE brand_id = ?
        )`,
      ).run(id)
      this.db.exec(CREATE_MATCH_INDEX)
      super.delete(id)
      this.db.exec('DROP INDEX matches_by_reference')
    })()
  }
}

/** Returns the brand's name for use in messages, or its id if it has no name. */
export function resolveBrandNameFromRepo(repo: Pick<BrandRepo, 'get'> | null | undefined, brandId: string) {
  try {
    return repo?.get(brandId).name || brandId
  } catch {
    return brandId
  }
}
