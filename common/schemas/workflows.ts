import { z } from 'zod'

/** The expected shape of a workflow step. The executor is lenient, so a step that fails this schema may still run. */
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
  /** The step to run next, unless this step's result selects another. */
  nextStep: z.string().optional(),
  /** The timeout in milliseconds. A timeout in the step's parameters takes precedence. */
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

/** What can block a page. */
export type AnomalyKind =
  'login_page' | 'login_iframe' | 'login_overlay' | 'captcha' | 'rate_limit' | 'account_banned'

/** Patterns for detecting pages that block a workflow. Each list given here replaces the built-in one. */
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
  /** The groups may also be nested under this key. */
  anomaly_config?: AnomalyConfig
}

interface NoticeSigns {
  keywords?: string[]
  selectors?: string[]
}

/** The steps that drive an AI platform's page to ask it a question. */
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
  /** The initial state of a run. It is never stored. */
  initialState?: { data?: Record<string, unknown>; [field: string]: unknown }
}
