import { AppError } from '../../common/app-error'
import { searchRequests } from '../../common/ipc/requests-search'
import type { WorkflowDefinition } from '../../common/schemas/workflows'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'
import type { Searches } from '../search/searches'
import { registerRequests } from './register'

/** Registers the handlers for searches on AI platforms and for their workflows. */
export function registerSearchRequests(
  { ipc, isPackaged }: Pick<Application, 'ipc' | 'isPackaged'>,
  { platformSearch, questionSearch, createExecutor, pageGate, workflowSync }: Searches,
) {
  const search = (platformCode: string, query: string, brandId = 'unknown') =>
    platformSearch.search({ platformCode, query, brandId, source: 'agent_chat', triggerSource: 'user_click' })

  registerRequests(ipc, searchRequests, {
    'aiSearch:run': ({ platformCode = '', query, brandId }) => search(platformCode, query, brandId),
    'workflow:runSearch': async ({ platformCode, workflowId, query, brandId }) => {
      const code = (platformCode || workflowId || '').replace(/_search_workflow$/, '').replace(/_search$/, '')
      const { success, answer, sources, durationMs, error } = await search(code, query, brandId)
      return {
        success,
        extractedWordCount: answer?.length ?? 0,
        durationMs,
        error,
        logs: [],
        data: answer ? { answer, sources } : undefined,
      }
    },
    'workflow:runCustom': async ({ workflow, inputVariables, accountId, brandId = 'unknown' }) => {
      const executor = createExecutor(accountId)
      if (isPackaged)
        throw new AppError('validation', '生产环境不支持自定义工作流调试，请使用已发布 workflow_id')
      const definition = requireWorkflow(workflow)
      log.info('[workflow:runCustom]', definition.id)
      const run = await pageGate.hold(() => executor.execute(definition, { inputVariables, brandId }))
      log.info('[workflow:runCustom]', definition.id, run.success, run.error ?? '')
      const { url, title, logs, extractedContent, data } = run.finalState
      const { success, durationMs, error } = run
      const extractedWordCount = extractedContent?.length ?? 0
      return { success, durationMs, error, url, title, logs, extractedWordCount, data }
    },
    'search:progress': () => questionSearch.progress,
    'workflow:syncNow': () => workflowSync.syncAll(),
  })
}

function requireWorkflow(workflow: unknown): WorkflowDefinition {
  if (typeof workflow !== 'object' || workflow === null)
    throw new AppError('validation', '工作流定义不能为空')
  const { id, steps } = workflow as Partial<WorkflowDefinition>
  if (!id || !Array.isArray(steps)) throw new AppError('validation', '工作流定义必须包含 id 和 steps')
  return workflow as WorkflowDefinition
}
