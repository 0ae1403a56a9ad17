import type { Database } from 'better-sqlite3'
import { AppError } from '../../../common/app-error'
import type { AiPlatform } from '../../../common/schemas/platforms'
import type { Question } from '../../../common/schemas/questions'
import { GeoQuestionsRepo } from '../../db/geo-questions-repo'
import { PlatformRepo } from '../../db/platform-repo'
import { WorkflowRepo, workflowIdOf, workflowRowToDefinition } from '../../db/workflow-repo'
import { describeUnavailable } from '../unavailable-platforms'
import { interleaveTasksByPlatform, type QuestionSearchTask } from './tasks'

export interface BrandTaskSelection {
  /** When absent or empty, all platforms that the brand tracks are used. */
  platformCodes?: readonly string[] | null
  /** When absent or empty, all questions are used. */
  questionIds?: readonly string[] | null
  /** Lists the tasks explicitly. When set, `questionIds` is ignored. */
  questionPlatformPairs?: readonly { question_id: string; platform_code: string }[] | null
}

/** Returns the requested platforms that are currently active. */
export function activePlatforms(db: Database, codes?: readonly string[] | null): AiPlatform[] {
  const repo = new PlatformRepo(db)
  const active = repo
    .list()
    .filter(({ is_active }) => is_active === 1)
    .sort((a, b) => (a.code < b.code ? -1 : 1))
  if (!codes?.length) return active
  const wanted = active.filter(({ code }) => codes.includes(code))
  if (!wanted.length)
    throw new AppError('validation', describeUnavailable(codes, repo.listTrackable()), {
      platformCodes: codes,
    })
  return wanted
}

/** Builds one task for each combination of the selected questions and platforms. */
export function buildBrandTasks(
  db: Database,
  brandId: string,
  platforms: readonly AiPlatform[],
  { questionIds, questionPlatformPairs }: BrandTaskSelection,
): QuestionSearchTask[] {
  const { brandQuestions, productQuestions } = new GeoQuestionsRepo(db).listByBrandIdGrouped(brandId)
  const questions = [...brandQuestions, ...productQuestions.flatMap(({ questions }) => questions)]
  const targets = platforms.map(platform => toTarget(db, platform))
  if (questionPlatformPairs?.length) return tasksOfPairs(questionPlatformPairs, questions, targets)

  const chosen = questionIds?.length ? questions.filter(({ id }) => questionIds.includes(id)) : questions
  if (!chosen.length) throw new AppError('validation', '品牌下没有配置问题')
  return chosen.flatMap(question => targets.map(target => toTask(question, target)))
}

type Target = ReturnType<typeof toTarget>

function toTarget(db: Database, { code, name, execution_mode }: AiPlatform) {
  const executionMode = execution_mode === 'server_api' ? ('server_api' as const) : ('browser' as const)
  const row = executionMode === 'browser' ? new WorkflowRepo(db).findByPlatformCode(code) : null
  return {
    platformCode: code,
    platformName: name,
    workflowId: row?.id ?? workflowIdOf(code),
    workflowJson: row ? JSON.stringify(workflowRowToDefinition(row)) : undefined,
    executionMode,
  }
}

const toTask = ({ id, question_content, product_id }: Question, target: Target): QuestionSearchTask => ({
  questionId: id,
  questionContent: question_content,
  productId: product_id,
  ...target,
})

function tasksOfPairs(
  pairs: NonNullable<BrandTaskSelection['questionPlatformPairs']>,
  questions: readonly Question[],
  targets: readonly Target[],
) {
  const tasks = new Map<string, QuestionSearchTask | undefined>()
  for (const { question_id, platform_code } of pairs) {
    const question = questions.find(({ id }) => id === question_id)
    const target = targets.find(({ platformCode }) => platformCode === platform_code)
    tasks.set(`${question_id}::${platform_code}`, question && target && toTask(question, target))
  }
  const invalid = [...tasks].filter(([, task]) => !task).map(([key]) => key)
  if (invalid.length)
    throw new AppError(
      'validation',
      `以下 question_platform_pairs 在品牌下不存在或平台未启用: ${invalid.join(', ')}`,
    )
  return interleaveTasksByPlatform([...tasks.values()].map(task => task!))
}
