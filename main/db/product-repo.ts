import { AppError } from '../../common/app-error'
import type { Product } from '../../common/schemas/products'
import { HAS_EARLIER_RESULT } from './analysis-job-repo'
import { BaseRepository, pick } from './base-repository'

/** The fields that an update may change, besides the lists. */
const UPDATE_FIELDS = [
  'name',
  'description',
  'industry',
  'product_type',
  'price_range',
  'target_audience',
  'website_url',
  'file_name',
  'local_path',
] as const
const LIST_FIELDS = ['features', 'aliases', 'keywords'] as const
const WRITABLE_FIELDS = [...UPDATE_FIELDS, ...LIST_FIELDS]

type ProductFields = Partial<Pick<Product, (typeof WRITABLE_FIELDS)[number]>>

export class ProductRepo extends BaseRepository<Product> {
  protected readonly tableName = 'brand_products'
  protected override readonly listFields = LIST_FIELDS

  create(fields: ProductFields & { brand_id: string }): Product {
    if (!fields.brand_id) throw new AppError('validation', 'brand_id is required')
    const id = this.generateId()
    const now = this.now()
    this.insert({
      name: '',
      ...pick(fields, WRITABLE_FIELDS),
      id,
      brand_id: fields.brand_id,
      created_at: now,
      updated_at: now,
    })
    return this.get(id)
  }

  update(id: string, fields: ProductFields): Product {
    const product = this.get(id)
    const changes = pick(fields, WRITABLE_FIELDS)
    if (!Object.keys(changes).length) return product
    this.write(id, { ...changes, updated_at: this.now() })
    return this.get(id)
  }

  /**
   * Deletes the product and its pending analyses. The answers about the product stay with the brand, and so does an
   * analysis that only replaces an earlier one: without it, the answer would no longer count as analysed.
   */
  override delete(id: string) {
    this.db.transaction(() => {
      this.prepare(
        `DELETE FROM search_result_analysis_jobs
        WHERE status IN ('pending', 'processing') AND last_error IS NOT '${HAS_EARLIER_RESULT}'
          AND search_result_id IN (SELECT id FROM search_results WHERE product_id = ?)`,
      ).run(id)
      this.prepare('UPDATE search_results SET product_id = NULL WHERE product_id = ?').run(id)
      super.delete(id)
    })()
  }
}
