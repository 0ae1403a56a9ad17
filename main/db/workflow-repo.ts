import { parseJson } from '../../common/parse-json'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import type { AnomalyConfig, WorkflowDefinition, WorkflowStep } from '../../common/schemas/workflows'
import { BaseRepository, type Row } from './base-repository'

interface WorkflowRow {
  id: string
  brand_id: string
  name: string
  description: string | null
  target_url: string | null
  steps: WorkflowStep[]
  retry_policy?: WorkflowDefinition['retryPolicy']
  fallback_to_agent: boolean
  require_login: boolean
  output_type: string | null
  platform_code: string | null
  /** Stored as JSON. */
  anomaly_config: string | null
  status: string
  revision: number
  created_at: string
  updated_at: string
}

/** Stores the browser workflows that the service delivers. */
export class WorkflowRepo extends BaseRepository<WorkflowRow> {
  protected readonly tableName = 'browser_workflows'
  protected override readonly booleanFields = ['fallback_to_agent', 'require_login']
  protected override readonly listFields = ['steps']

  create(fields: Partial<WorkflowRow> & { brand_id: string; name: string }): WorkflowRow {
    const id = this.generateId()
    this.#insertNew({ ...fields, id })
    return this.get(id)
  }

  update(id: string, fields: Partial<WorkflowRow>): WorkflowRow {
    this.write(id, { ...this.get(id), ...fields, updated_at: this.now() }, ['brand_id'])
    return this.get(id)
  }

  /** Replaces the whole row with that id, keeping only its creation time. */
  replace(fields: Partial<WorkflowRow> & { id: string; brand_id: string; name: string }) {
    const known = this.find(fields.id)
    if (known) this.delete(fields.id)
    this.#insertNew({ ...fields, created_at: known?.created_at })
  }

  find(id: string): WorkflowRow | undefined {
    return this.first('SELECT * FROM browser_workflows WHERE id = ?', id)
  }

  /** Returns the platform's workflow. */
  findByPlatformCode(code: string): WorkflowRow | null {
    return (
      this.first(
        `SELECT * FROM browser_workflows
        WHERE brand_id = ? AND (platform_code = ? OR id IN (?, ?))
        ORDER BY updated_at DESC, revision DESC LIMIT 1`,
        SYSTEM_BRAND_ID,
        code,
        workflowIdOf(code),
        code,
      ) ?? null
    )
  }

  /** Deletes the workflows of a platform that is no longer searched through its page. Returns how many there were. */
  deleteOfPlatform(code: string, workflowId: string): number {
    return this.prepare(
      'DELETE FROM browser_workflows WHERE brand_id = ? AND (platform_code = ? OR id IN (?, ?))',
    ).run(SYSTEM_BRAND_ID, code, workflowId, workflowIdOf(code)).changes
  }

  /** Deletes all of the platform's workflows except the given one. Returns how many there were. */
  deleteOthersOfPlatform(code: string, keptId: string): number {
    return this.prepare(
      'DELETE FROM browser_workflows WHERE brand_id = ? AND id <> ? AND (platform_code = ? OR id IN (?, ?))',
    ).run(SYSTEM_BRAND_ID, keptId, code, workflowIdOf(code), code).changes
  }

  override deserializeRow(row: Row): WorkflowRow {
    return { ...super.deserializeRow(row), retry_policy: parsed(row.retry_policy) }
  }

  override serializeRow(record: Partial<WorkflowRow>): Row {
    const row = super.serializeRow(record)
    if (row.retry_policy && typeof row.retry_policy === 'object')
      row.retry_policy = JSON.stringify(row.retry_policy)
    return row
  }

  #insertNew(fields: Partial<WorkflowRow>) {
    const now = this.now()
    this.insert({
      ...fields,
      steps: fields.steps,
      fallback_to_agent: fields.fallback_to_agent ?? true,
      status: fields.status ?? 'active',
      created_at: fields.created_at ?? now,
      updated_at: now,
    })
  }
}

/** Returns the id that the service uses for a platform's workflow. */
export const workflowIdOf = (platformCode: string) => `${platformCode}_search_workflow`

export function workflowRowToDefinition(row: WorkflowRow): WorkflowDefinition {
  const steps = parsed<WorkflowStep[]>(row.steps)
  return {
    id: row.id,
    name: row.name,
    description: row.description ?? undefined,
    targetUrl: row.target_url ?? undefined,
    executionMode: 'browser',
    revision: row.revision,
    steps: Array.isArray(steps) ? steps : [],
    retryPolicy: parsed(row.retry_policy),
    fallbackToAgent: Boolean(row.fallback_to_agent),
    requireLogin: Boolean(row.require_login),
    output_type: row.output_type,
    platform_code: row.platform_code,
    anomalyConfig: parsed<AnomalyConfig>(row.anomaly_config),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

/** Returns the object given directly or as JSON text, and undefined for anything else. */
const parsed = <T extends object>(value: unknown) =>
  ((typeof value === 'string' ? parseJson(value) : value) ?? undefined) as T | undefined
