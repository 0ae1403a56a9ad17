import type { PlatformSearchResult, SearchSource } from '../../common/platform-search'
import { log } from '../base/log'
import type { TriggerSource } from '../browser/browser-readiness'
import type { PageGate } from '../browser/page-gate'
import { type WorkflowRepo, workflowRowToDefinition } from '../db/workflow-repo'
import { askOnPage } from './ask-on-page'
import { failureText } from './blocking-failures'
import type { PlatformSearchRequest } from './platform-search'
import type { WorkflowExecutor } from './workflows/workflow-executor'

interface Options {
  workflowRepo: WorkflowRepo
  pageGate: PageGate
  /** Creates a new executor for every search, because the page and the account may have changed. */
  getExecutor: () => WorkflowExecutor
  ensureBrowserReady: (triggerSource?: TriggerSource, signal?: AbortSignal) => Promise<void>
}

/** Runs a search on the platform's own web page. */
export class BrowserWorkflowSearchDriver {
  constructor(private readonly options: Options) {}

  async execute(request: PlatformSearchRequest): Promise<PlatformSearchResult> {
    const { platformCode, signal, triggerSource } = request
    const startedAt = Date.now()
    const result = (outcome: Partial<PlatformSearchResult>) => ({
      success: false,
      platformCode,
      executionMode: 'browser' as const,
      durationMs: Date.now() - startedAt,
      ...outcome,
    })
    try {
      const row = this.#findWorkflow(platformCode)
      if (!row)
        return result({
          error: `未找到平台 [${platformCode}] 对应的浏览器自动化脚本`,
          errorCode: 'WORKFLOW_NOT_FOUND',
        })
      const ask = () => this.#run(workflowRowToDefinition(row), request)
      const run = await this.options.pageGate.hold(ask, { triggerSource, signal })
      if (run.success) return result({ success: true, ...readAnswer(run.finalState.data) })
      return result({
        error: run.error || '浏览器工作流执行失败',
        errorCode: 'WORKFLOW_EXECUTION_FAILED',
        screenshotPath: run.stepResult?.screenshot_path,
      })
    } catch (error) {
      const text = signal?.aborted ? 'Execution aborted' : failureText(error)
      return result({ error: text, errorCode: 'WORKFLOW_DRIVER_ERROR' })
    }
  }

  #findWorkflow(platformCode: string) {
    try {
      return this.options.workflowRepo.findByPlatformCode(platformCode)
    } catch (error) {
      log.warn('[BrowserWorkflowSearchDriver] Looking for the workflow failed:', error)
      return null
    }
  }

  async #run(
    workflow: ReturnType<typeof workflowRowToDefinition>,
    { platformCode, query, brandId, signal, triggerSource }: PlatformSearchRequest,
  ) {
    await this.options.ensureBrowserReady(triggerSource, signal)
    return askOnPage(this.options.getExecutor(), workflow, {
      label: platformCode,
      inputVariables: { query, brand_id: brandId },
      question: query,
      signal,
      platformCode,
      brandId,
    })
  }
}

type Fields = Record<string, unknown> | null

function readAnswer({ answer, sources }: Record<string, unknown>) {
  return {
    answer: textOf(answer) ?? '',
    sources: Array.isArray(sources) ? (sources as Fields[]).flatMap(readSource) : [],
  }
}

function readSource(source: Fields): SearchSource[] {
  const url = textOf(source?.link) ?? textOf(source?.url)
  return url ? [{ url, title: textOf(source?.title), snippet: textOf(source?.snippet) }] : []
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined)
