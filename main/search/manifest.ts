import type { AiPlatform } from '../../common/schemas/platforms'
import {
  type AnomalyConfig,
  type WorkflowDefinition,
  workflowStepSchema,
} from '../../common/schemas/workflows'
import { log } from '../base/log'
import type { ManifestPlatform } from '../db/platform-repo'

/** A workflow as the service delivers it. The shape is not guaranteed. */
export interface DeliveredWorkflow {
  id?: string
  revision?: number
  name?: string
  description?: string | null
  target_url?: string | null
  steps?: WorkflowDefinition['steps']
  anomaly_config?: AnomalyConfig | null
  retry_policy?: WorkflowDefinition['retryPolicy'] | null
  require_login?: boolean
  fallback_to_agent?: boolean
  output_type?: string | null
}

export interface DeliveredPlatform extends ManifestPlatform {
  browser_workflow?: DeliveredWorkflow | null
}

/** An entry of the legacy manifest: a workflow that also describes its platform. */
interface LegacyWorkflow extends DeliveredWorkflow {
  id: string
  platform_code?: string
  execution_mode?: AiPlatform['execution_mode']
  status?: string
}

/** Returns the platforms in the service's response, or undefined if it has none of the known formats. */
export function readManifest(reply: unknown): DeliveredPlatform[] | undefined {
  const { platforms, data } = (reply ?? {}) as { platforms?: unknown; data?: { platforms?: unknown } | null }
  if (Array.isArray(platforms)) return platforms
  if (Array.isArray(data?.platforms)) return data.platforms
  if (Array.isArray(data)) return data.map(toPlatform)
}

function toPlatform(workflow: LegacyWorkflow): DeliveredPlatform {
  const { id, platform_code, execution_mode, status, ...content } = workflow
  const isActive = status !== 'disabled'
  const mode = execution_mode === 'server_api' ? 'server_api' : 'browser'
  return {
    code: platform_code ?? id.replace(/_search_workflow$/, ''),
    execution_mode: mode,
    is_active: isActive,
    browser_workflow: isActive && mode === 'browser' ? { id, ...content } : undefined,
  }
}

/** Logs the steps that look invalid. They are stored anyway, because the executor is lenient. */
export function reportOddSteps(workflowId: string, steps: unknown) {
  for (const step of Array.isArray(steps) ? steps : []) {
    const { error } = workflowStepSchema.safeParse(step)
    if (!error) continue
    const problems = error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ')
    log.warn(`[WorkflowSync] ${workflowId}, step ${step?.id}:`, problems)
  }
}
