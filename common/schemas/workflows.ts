import { z } from 'zod'

/** A step as the service should deliver it. The executor reads leniently: one that fails this may still run. */
export const workflowStepSchema = z.object({
  id: z.string().min(1),
  type: z.enum([
    'navigate',
    'wait',
    'snapshot',
    'click',
    'type',
    'scroll',
    'extract',
    'takeover',
    'transform',
    'condition',
    'store',
    'press_key',
    'resize',
  ]),
  label: z.string().optional(),
  params: z.record(z.string(), z.unknown()),
  /** Runs after this one unless the step itself names another. */
  nextStep: z.string().optional(),
  /** Milliseconds; one among the parameters comes first. */
  timeout: z.int().min(0).optional(),
  retryCount: z.int().min(0).optional(),
  skipOnFailure: z.boolean().optional(),
})

export interface WorkflowStep extends z.infer<typeof workflowStepSchema> {
  params: Record<string, any>
  /** Some delivered wait steps name their condition here as well. It counts for the time limit only. */
  condition?: string
}
export type StepType = WorkflowStep['type']

/** Signs of pages that keep a workflow from going on. A list that is there replaces the built-in one. */
export interface AnomalyConfig {
  login?: {
    titleKeywords?: string[]
    iframeSrcPatterns?: string[]
    overlayKeywords?: string[]
    overlaySelectors?: string[]
  }
  captcha?: { keywords?: string[]; iframeSrcPatterns?: string[] }
  rate_limit?: NoticeSigns
  rateLimit?: NoticeSigns
  account_banned?: NoticeSigns & { enabled?: boolean }
  accountBanned?: NoticeSigns & { enabled?: boolean }
  /** The groups may come wrapped in a record of their own. */
  anomaly_config?: AnomalyConfig
}

interface NoticeSigns {
  keywords?: string[]
  selectors?: string[]
}

/** How the page of an AI platform is driven to ask it a question. */
export interface WorkflowDefinition {
  id: string
  name: string
  description?: string
  targetUrl?: string
  executionMode: 'browser'
  revision: number
  steps: WorkflowStep[]
  retryPolicy?: { maxRetries: number; retryDelayMs: number }
  fallbackToAgent: boolean
  requireLogin: boolean
  output_type: string | null
  platform_code: string | null
  anomalyConfig?: AnomalyConfig
  createdAt: string
  updatedAt: string
  /** What a run begins with; never stored. */
  initialState?: { data?: Record<string, unknown>; [field: string]: unknown }
}
