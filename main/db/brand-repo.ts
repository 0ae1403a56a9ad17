import { AppError } from '../../common/app-error'
import { type Brand, SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { BaseRepository, given } from './base-repository'

export class BrandRepo extends BaseRepository<Brand> {
  protected readonly tableName = 'brands'
  protected override readonly booleanFields = ['is_favorite', 'platforms_initialized']
  protected override readonly listFields = ['website_urls', 'aliases', 'keywords', 'enabled_platforms']

  /** The newest first, with the archived ones and the one that owns what belongs to no brand. */
  override list(): Brand[] {
    return this.all('SELECT * FROM brands ORDER BY created_at DESC, rowid DESC')
  }

  /** With an id the brand keeps the one that the service knows it by. */
  create(fields: Partial<Brand> & { name: string }, { id = this.generateId() }: { id?: string } = {}): Brand {
    const taken = this.prepare("SELECT 1 FROM brands WHERE name = ? COLLATE NOCASE AND status <> 'archived'")
    if (taken.get(fields.name)) throw new AppError('constraint', '品牌名称已存在')
    const now = this.now()
    this.insert({ ...given(fields), id, created_at: now, updated_at: now })
    return this.get(id)
  }

  /** Makes the brand that owns what belongs to none; a brand of the user may have its name already. */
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
    this.write(id, { ...given(fields), updated_at: this.now() })
    return this.get(id)
  }

  override delete(id: string) {
    this.db.transaction(() => {
      // The full-text index follows no foreign key: its rows go first, while it can still read what they held.
      this.prepare(
        `DELETE FROM knowledge_chunks_fts WHERE rowid IN (
          SELECT knowledge_chunks.rowid FROM knowledge_chunks
          JOIN knowledge_items ON knowledge_items.id = knowledge_item_id
          WHERE brand_id = ?
        )`,
      ).run(id)
      // Every reference that goes looks for its matches, which no index lists by it: 5 s instead of 17 for 32,000.
      this.db.exec('CREATE INDEX matches_by_reference ON geo_article_publish_matches (search_result_ref_id)')
      super.delete(id)
      this.db.exec('DROP INDEX matches_by_reference')
    })()
  }
}

/** For texts that name a brand: its id where it has no name. */
export function resolveBrandNameFromRepo(repo: Pick<BrandRepo, 'get'> | null | undefined, brandId: string) {
  try {
    return repo?.get(brandId).name || brandId
  } catch {
    return brandId
  }
}
