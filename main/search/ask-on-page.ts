import type { WorkflowDefinition } from '../../common/schemas/workflows'
import { breakOffNotice, isNoAnswer, isQuotaUsedUp } from './platform-notices'
import { TimeLimit } from './time-limit'
import { waitsForAnswer } from './workflows/step-limits'
import type { RunOptions, WorkflowExecutionResult, WorkflowExecutor } from './workflows/workflow-executor'

const QUESTION_LIMIT_MS = 240_000

interface QuestionOptions extends Omit<RunOptions, 'limit'> {
  /** Names the question in the error of a timeout. */
  label: string
  limitMs?: number
}

/** Runs a platform's workflow for one question. Its time limit is paused while the user signs in. */
export async function askOnPage(
  executor: WorkflowExecutor,
  workflow: WorkflowDefinition,
  { label, limitMs = QUESTION_LIMIT_MS, signal, ...options }: QuestionOptions,
): Promise<WorkflowExecutionResult & { isTimeout: boolean }> {
  const timeout = new AbortController()
  const limit = new TimeLimit(limitMs, () => timeout.abort())
  const ending = AbortSignal.any([timeout.signal, ...(signal ? [signal] : [])])
  const run = await executor
    .execute(workflow, { ...options, limit, signal: ending })
    .finally(() => limit.stop())
  const { answer } = run.finalState.data
  if (run.success && typeof answer === 'string' && answer) {
    const failed = (error: string) => ({ ...run, success: false, isTimeout: false, error })
    if (isNoAnswer(answer)) {
      const blockingCategory = isQuotaUsedUp(answer) ? 'rate_limit' : null
      return { ...failed(`平台没有回答，只显示了“${answer}”`), blockingCategory }
    }
    const notice = breakOffNotice(answer)
    if (notice) return failed(`平台没有把回答写完，最后显示“${notice}”`)
  }
  const isTimeout = timeout.signal.aborted && !run.success
  if (!isTimeout) return { ...run, isTimeout }

  const lastStep = workflow.steps.find(({ id }) => id === run.finalState.currentStepId)
  const error =
    lastStep && waitsForAnswer(lastStep) ? '回答没有写完' : `执行超时（${limitMs / 1000}s）: ${label}`
  return { ...run, isTimeout, error, blockingCategory: null }
}
