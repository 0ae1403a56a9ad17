import { groupBy } from '../../../common/group-by'
import type { AiPlatform } from '../../../common/schemas/platforms'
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
  /** Only for platforms that are asked through their page. */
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
  /** False: a second try is of no use. */
  retryable?: boolean
  /** As the agent sees it. */
  screenshot_path?: string
  /** The picture shows the page as it failed, and not some time later. */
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
  try {
    const workflow = JSON.parse(task.workflowJson ?? '')
    return [workflow.executionMode, workflow.execution_mode].includes('server_api') ? 'server_api' : 'browser'
  } catch {
    return 'browser'
  }
}

/** One task of each platform in turn, so that no platform is asked twice in a row where that can be helped. */
export function interleaveTasksByPlatform<Task extends { platformCode: string }>(
  tasks: readonly Task[],
): Task[] {
  const groups = [...groupBy(tasks, ({ platformCode }) => platformCode).values()]
  const turns = Math.max(0, ...groups.map(({ length }) => length))
  return Array.from({ length: turns }, (_, turn) => groups.flatMap(group => group[turn] ?? [])).flat()
}
