import { z } from 'zod'
import { LIMITS } from '../limits'
import { type StoredRecord, updateForm } from './forms'

const taskStatus = z.enum(['active', 'paused', 'deleted'])

const cronTaskBaseSchema = z.object({
  brandId: z.string().min(1),
  name: z.string().min(1, '任务名称不能为空').max(LIMITS.MAX_TASK_NAME_LENGTH),
  task_type: z.literal('prompt').default('prompt'),
  cron_expression: z.string().min(1).max(100),
  description: z.string().max(LIMITS.MAX_TASK_DESCRIPTION_LENGTH).optional(),
  prompt: z.string().optional(),
  timeout_minutes: z.int().min(1).max(720).optional(),
  is_default: z.boolean().optional(),
  status: taskStatus.optional(),
})

/** The input with which the window creates a task. */
export const cronTaskCreateSchema = cronTaskBaseSchema
/** The input with which the agent creates a task. */
export const cronCreatePayloadSchema = cronTaskBaseSchema

export const cronTaskUpdateSchema = updateForm(cronTaskBaseSchema.omit({ brandId: true, task_type: true }))

/** A prompt that the brand's agent runs at set times. */
export interface CronTask extends StoredRecord {
  brand_id: string
  name: string
  description: string | null
  task_type: 'prompt'
  prompt: string | null
  cron_expression: string
  timeout_minutes: number | null
  is_default: boolean
  status: z.infer<typeof taskStatus>
  /** When the last run started. */
  last_run_at: string | null
}
