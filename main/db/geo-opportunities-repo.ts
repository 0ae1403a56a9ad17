import { AppError } from '../../common/app-error'
import type { Opportunity } from '../../common/schemas/opportunities'
import { BaseRepository, pick, type Row } from './base-repository'

/** The fields that an update may change, besides the metadata. */
const UPDATE_FIELDS = [
  'type',
  'title',
  'description',
  'severity',
  'status',
  'source',
  'source_id',
  'chat_id',
] as const

type OpportunityFields = Partial<Pick<Opportunity, (typeof UPDATE_FIELDS)[number] | 'metadata'>>

export class GeoOpportunitiesRepo extends BaseRepository<Opportunity> {
  protected readonly tableName = 'geo_opportunities'

  /** Lists the opportunities of all brands, most recently changed first. */
  listAll(status?: Opportunity['status']): Opportunity[] {
    return status
      ? this.all('SELECT * FROM geo_opportunities WHERE status = ? ORDER BY updated_at DESC', status)
      : this.all('SELECT * FROM geo_opportunities ORDER BY updated_at DESC')
  }

  create(fields: OpportunityFields & { brand_id: string }): Opportunity {
    if (!fields.brand_id) throw new AppError('validation', 'brand_id is required')
    const id = this.generateId()
    const now = this.now()
    this.insert({
      ...pick(fields, UPDATE_FIELDS),
      id,
      brand_id: fields.brand_id,
      type: fields.type || 'opportunity',
      title: fields.title ?? '',
      severity: fields.severity || 'medium',
      status: fields.status || 'new',
      metadata: JSON.stringify(fields.metadata ?? {}),
      created_at: now,
      updated_at: now,
    })
    return this.get(id)
  }

  update(id: string, fields: OpportunityFields): Opportunity {
    const opportunity = this.get(id)
    const changes: Row = pick(fields, UPDATE_FIELDS)
    if (fields.metadata !== undefined) changes.metadata = JSON.stringify(fields.metadata ?? {})
    if (!Object.keys(changes).length) return opportunity
    this.write(id, { ...changes, updated_at: this.now() })
    return this.get(id)
  }

  abandon(_brandId: string, id: string) {
    this.prepare("UPDATE geo_opportunities SET status = 'dismissed', updated_at = ? WHERE id = ?").run(
      this.now(),
      id,
    )
    return { id, status: 'dismissed' as const, cancelled_todo_ids: [] as string[] }
  }

  override deserializeRow({ user_id: _, ...row }: Row): Opportunity {
    const parsed = this.parseJsonField(row, 'metadata')
    const metadata = (parsed && typeof parsed === 'object' && !Array.isArray(parsed) ? parsed : {}) as Row
    const { priority = null, impact = null, scene = null, problem_type = null } = metadata
    return { ...super.deserializeRow(row), metadata, priority, impact, scene, problem_type } as Opportunity
  }
}
