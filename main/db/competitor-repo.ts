import type { Competitor } from '../../common/schemas/competitors'
import { BaseRepository, given } from './base-repository'

type CompetitorFields = Partial<Omit<Competitor, 'id' | 'brand_id' | 'created_at' | 'updated_at'>>

export class CompetitorRepo extends BaseRepository<Competitor> {
  protected readonly tableName = 'brand_competitors'
  protected override readonly listFields = [
    'aliases',
    'keywords',
    'strengths',
    'weaknesses',
    'related_products',
  ]

  /** Lists the brand's competitors, newest first. */
  override listByBrandId(brandId: string): Competitor[] {
    return this.all(
      'SELECT * FROM brand_competitors WHERE brand_id = ? ORDER BY created_at DESC, rowid DESC',
      brandId,
    )
  }

  /** Ignores `source` and `competitor_brand_id`, which only an update can set. */
  create({
    source: _source,
    competitor_brand_id: _brand,
    ...fields
  }: CompetitorFields & { brand_id: string; name: string }): Competitor {
    const id = this.generateId()
    const now = this.now()
    this.insert({ ...given(fields), id, created_at: now, updated_at: now })
    return this.get(id)
  }

  update(id: string, fields: CompetitorFields): Competitor {
    this.get(id)
    this.write(id, { ...given(fields), updated_at: this.now() }, ['brand_id', 'created_at'])
    return this.get(id)
  }
}
