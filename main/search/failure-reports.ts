import { groupBy } from '../../common/group-by'
import type { WorkflowStep } from '../../common/schemas/workflows'
import { sliceText } from '../../common/slice-text'
import { loggingFetch } from '../accounts/request-log'
import { serviceAddress } from '../accounts/service-address'
import { getUsableAccessToken } from '../accounts/token-refresh'
import { TokenStore } from '../accounts/token-store'
import { log } from '../base/log'
import { failureText, maskQuestionContent } from './blocking-failures'
import type { StepFailure } from './workflows/workflow-executor'

const TIMEOUT_MS = 15_000
const ERROR_LENGTH = 2000
const MERGED_ERROR_MAX_QUESTION_IDS = 10

/** The information that a workflow's authors need to fix it. */
export interface WorkflowFailureReport {
  workflowId: string
  revision?: number
  brandId: string
  accountId: string
  userDataDir: string
  clientVersion?: string
  executionId: string
  platformCode?: string
  /** These two fields are used only to group reports about the same failure. */
  questionId?: string
  questionContent?: string
  failedStep?: WorkflowStep
  stepResult?: StepFailure
  error: string
}

/** Merges the reports into one per kind of failure, regardless of the question. */
export function groupFailureReports(reports: readonly WorkflowFailureReport[]): WorkflowFailureReport[] {
  const kindOf = (report: WorkflowFailureReport) => {
    const { workflowId, revision = 0, failedStep, platformCode = '' } = report
    return JSON.stringify([
      workflowId,
      revision,
      failedStep?.id ?? '',
      platformCode,
      errorWithoutTask(report),
    ])
  }
  return [...groupBy(reports, kindOf).values()].map(merge)
}

function merge(group: readonly WorkflowFailureReport[]): WorkflowFailureReport {
  const [first] = group
  if (group.length === 1) return first
  const ids = group.map(({ questionId }) => questionId ?? '?')
  const listed = ids.slice(0, MERGED_ERROR_MAX_QUESTION_IDS).join('、')
  const more = ids.length > MERGED_ERROR_MAX_QUESTION_IDS ? '等' : ''
  const suffix = `（同类失败共 ${group.length} 个：${listed}${more}，已合并上报）`
  const kept = sliceText(errorWithoutTask(first), 0, Math.max(ERROR_LENGTH - suffix.length, 0))
  return { ...first, error: kept + suffix }
}

const errorWithoutTask = ({ error, platformCode, questionId, questionContent }: WorkflowFailureReport) =>
  normalizeFailureError(error, platformCode, questionId, questionContent)

/** Returns the failure's text without the parts that depend on the question. */
function normalizeFailureError(
  error = '',
  platformCode?: string,
  questionId?: string,
  questionContent?: string,
): string {
  const text = error.trim()
  const task = platformCode && questionId ? `: ${platformCode}/${questionId}` : ''
  const general = task && text.endsWith(task) ? text.slice(0, -task.length).trim() : text
  return maskQuestionContent(general, questionContent)
}

/** Sends one report. If it cannot be delivered, it is dropped. */
export async function reportWorkflowFailure(report: WorkflowFailureReport): Promise<void> {
  const { workflowId, userDataDir, accountId } = report
  if (!accountId) return
  try {
    const token = await getUsableAccessToken({
      accountId,
      tokenStore: new TokenStore(userDataDir, accountId),
    })
    if (!token) return log.warn('[WorkflowFailure] 无有效 token，丢弃上报:', workflowId)
    const json = toBody(report)
    const reply = await loggingFetch(
      serviceAddress(`/api/v1/shared-workflows/${encodeURIComponent(workflowId)}/failures`),
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
        body: JSON.stringify(json),
        json,
        signal: AbortSignal.timeout(TIMEOUT_MS),
      },
    )
    if (!reply.ok) log.warn('[WorkflowFailure] 上报失败已丢弃:', workflowId, `http-${reply.status}`)
  } catch (error) {
    log.warn('[WorkflowFailure] 上报异常已丢弃:', workflowId, failureText(error))
  }
}

function toBody({
  workflowId,
  revision = 0,
  executionId,
  failedStep,
  stepResult,
  ...report
}: WorkflowFailureReport) {
  const { brandId, platformCode, accountId, clientVersion, error } = report
  return {
    report_id: `${workflowId}:${revision}:${executionId}`,
    brand_id: brandId,
    revision,
    failed_step: failedStep
      ? { id: failedStep.id, type: failedStep.type, label: failedStep.label, params: failedStep.params }
      : null,
    error: sliceText(error, 0, ERROR_LENGTH),
    // The page snapshot is not sent.
    step_result: stepResult ? { ...stepResult, snapshot: undefined } : null,
    platform_code: platformCode ?? null,
    account_id: accountId,
    client_version: clientVersion ?? null,
  }
}
