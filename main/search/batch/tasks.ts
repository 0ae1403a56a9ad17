import { groupBy } from '../../../common/group-by'
import { parseJson } from '../../../common/parse-json'
import type { AiPlatform } from '../../../common/schemas/platforms'
import { fieldsOf } from '../../../common/unknown-values'
import { workflowIdOf } from '../../db/workflow-repo'

/** One question for one platform. */
export interface QuestionSearchTask {
  questionId: string
  questionContent: string
  /** Null for a question about the brand as a whole. */
  productId: string | null
  platformCode: string
  platformName: string
  workflowId?: string
  /** Set only for platforms that are searched through their page. */
  workflowJson?: string
  executionMode?: AiPlatform['execution_mode']
}

export interface QuestionSearchTaskResult {
  questionId: string
  questionContent: string
  platformCode: string
  platformName: string
  workflowId: string
  success: boolean
  error: string | null
  /** False when a retry would not help. */
  retryable?: boolean
  /** The screenshot's path in the agent's file system. */
  screenshot_path?: string
  /** True when the screenshot shows the page at the moment of the failure. */
  screenshot_reliable?: boolean
}

export const taskKeyOf = ({ questionId, platformCode }: QuestionSearchTask) =>
  `${questionId}::${platformCode}`

export const resultOf = (
  { questionId, questionContent, platformCode, platformName, workflowId }: QuestionSearchTask,
  outcome: Pick<QuestionSearchTaskResult, 'success' | 'error'> & Partial<QuestionSearchTaskResult>,
): QuestionSearchTaskResult => ({
  questionId,
  questionContent,
  platformCode,
  platformName,
  workflowId: workflowId ?? workflowIdOf(platformCode),
  ...outcome,
})

export function resolveTaskExecutionMode(task: QuestionSearchTask): AiPlatform['execution_mode'] {
  if (task.executionMode === 'server_api' || task.executionMode === 'browser') return task.executionMode
  const workflow = fieldsOf(parseJson(task.workflowJson ?? ''))
  return [workflow.executionMode, workflow.execution_mode].includes('server_api') ? 'server_api' : 'browser'
}

/** Orders the tasks round-robin by platform, to avoid asking one platform twice in a row. */
export function interleaveTasksByPlatform<Task extends { platformCode: string }>(
  tasks: readonly Task[],
): Task[] {
  const groups = [...groupBy(tasks, ({ platformCode }) => platformCode).values()]
  const turns = Math.max(0, ...groups.map(({ length }) => length))
  return Array.from({ length: turns }, (_, turn) => groups.flatMap(group => group[turn] ?? [])).flat()
}
