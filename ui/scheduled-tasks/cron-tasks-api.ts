import type { WindowEvents } from '../../common/ipc/events'
import type { CronTask as CronTaskRow } from '../../common/schemas/cron-tasks'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

const DEFAULT_TIMEOUT_MINUTES = 30

/** A scheduled task as the window shows it, with the defaults filled in. */
export interface CronTask extends CronTaskRow {
  timeout_minutes: number
}

interface CronTaskChanges {
  name?: string
  description?: string
  prompt?: string
  cron_expression?: string
  timeout_minutes?: number
  status?: CronTask['status']
}

type NewCronTask = CronTaskChanges & { name: string; cron_expression: string }

type StoredRow = Pick<CronTaskRow, 'id' | 'brand_id' | 'name' | 'created_at' | 'updated_at'> &
  Partial<CronTaskRow>

const dbRowToCronTask = (row: StoredRow): CronTask => ({
  id: row.id,
  brand_id: row.brand_id,
  name: row.name,
  description: row.description ?? null,
  task_type: row.task_type ?? 'prompt',
  prompt: row.prompt ?? null,
  timeout_minutes: row.timeout_minutes ?? DEFAULT_TIMEOUT_MINUTES,
  cron_expression: row.cron_expression ?? '',
  is_default: row.is_default ?? false,
  status: row.status ?? 'active',
  last_run_at: row.last_run_at ?? null,
  created_at: row.created_at,
  updated_at: row.updated_at,
})

const editableFields = [
  'name',
  'description',
  'prompt',
  'cron_expression',
  'timeout_minutes',
  'status',
] as const

/** Returns only the editable fields that have a value. An empty text is a value. */
const mapUpdatePayload = (changes: CronTaskChanges): CronTaskChanges =>
  Object.fromEntries(
    editableFields.filter(field => changes[field] !== undefined).map(field => [field, changes[field]]),
  )

const mapCreatePayload = (brandId: string, task: NewCronTask) => ({
  brandId,
  name: task.name,
  description: task.description,
  prompt: task.prompt,
  cron_expression: task.cron_expression,
  timeout_minutes: task.timeout_minutes ?? DEFAULT_TIMEOUT_MINUTES,
  status: task.status ?? 'active',
})

/** A brand's scheduled tasks and their runs. A failure is shown, reported and thrown. */
export const cronTasksApi = {
  async listByBrand(brandId: string, status?: CronTask['status']) {
    const tasks = unwrapIpcResult(await desktopAPI.cron.list(brandId), 'cron:list').map(dbRowToCronTask)
    return status ? tasks.filter(task => task.status === status) : tasks
  },

  create: async (brandId: string, task: NewCronTask) =>
    dbRowToCronTask(
      unwrapIpcResult(await desktopAPI.cron.create(mapCreatePayload(brandId, task)), 'cron:create'),
    ),

  update: async (_brandId: string, taskId: string, changes: CronTaskChanges) =>
    dbRowToCronTask(
      unwrapIpcResult(await desktopAPI.cron.update(taskId, mapUpdatePayload(changes)), 'cron:update'),
    ),

  delete: async (_brandId: string, taskId: string) =>
    unwrapIpcResult(await desktopAPI.cron.delete(taskId), 'cron:delete'),

  stopAllForBrand: async (brandId: string) =>
    unwrapIpcResult(await desktopAPI.cron.stopAllForBrand(brandId), 'cron:stopAllForBrand'),

  stopCronRun: async (threadId: string) =>
    unwrapIpcResult(await desktopAPI.cron.stopRun(threadId), 'cron:stopRun'),

  getCronRunPhase: async (threadId: string) =>
    unwrapIpcResult(await desktopAPI.cron.getRunPhase(threadId), 'cron:getRunPhase'),

  /** Reports the runs of every brand. Returns the function that ends the subscription. */
  onCronRunPhaseChanged: (listener: (change: WindowEvents['cron:runPhaseChanged']) => void) =>
    desktopAPI.cron.onRunPhaseChanged(listener),
}
