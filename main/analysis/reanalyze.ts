import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import type { Reanalysis } from '../../common/insights'
import { log } from '../base/log'
import type { AnalysisJob } from '../db/analysis-job-repo'
import { buildSubmission } from './analysis-request'
import { getJob, type ServerJob, submitJob } from './deep-analysis-api'
import type { AnalysisDependencies } from './search-result-analysis-service'
import { persistAnalysisResult, validateDeepAnalysisResult } from './store-result'

const MAX_POLLS = 12
const POLL_INTERVAL_MS = 5_000

/**
 * Analyses one answer again and waits for about a minute at most. After that the background runner finishes the job.
 */
export async function reanalyze(
  dependencies: AnalysisDependencies,
  searchResultId: string,
): Promise<Reanalysis> {
  const { jobRepo, searchResultRepo, searchResultProdRepo, indexAggregationService } = dependencies
  const { brand_id } = searchResultRepo.get(searchResultId)
  const earlier = jobRepo.findBySearchResultId(searchResultId)
  const wasCompleted = earlier?.status === 'completed'
  const job = takeOver(dependencies, earlier, searchResultId, brand_id)

  let token: string
  let serverJobId: string
  try {
    const submission = buildSubmission(job, randomUUID(), dependencies.getUserId(), dependencies)
    token = await getTokenOrThrow(dependencies)
    serverJobId = (await submit(dependencies, token, submission)).jobId
  } catch (error) {
    jobRepo.markFailed(job.id, errorMessage(error))
    throw error
  }
  jobRepo.markSubmitted(job.id, serverJobId)

  const reply = await waitForResult(dependencies, token, job.id, serverJobId)
  if (!reply) throw new AppError('timeout', '重新分析超时，任务已在后台继续执行')
  // The background runner polls the job, too, and may have dealt with this reply already.
  const isOpen = jobRepo.isStillSubmitted({ id: job.id, server_job_id: serverJobId })
  if (reply.status === 'failed') {
    const message = reply.errorMessage || '重新分析执行失败'
    if (isOpen) jobRepo.markFailed(job.id, message)
    throw new AppError('internal', message)
  }
  const result = validateDeepAnalysisResult(reply.result)
  if (isOpen)
    persistAnalysisResult(dependencies, indexAggregationService, job, result, {
      deaggregateFirst: wasCompleted,
    })

  const own = searchResultProdRepo
    .listBySearchResultId(searchResultId)
    .find(({ product_id }) => product_id === brand_id)
  return {
    success: true,
    resultId: searchResultId,
    isMentioned: own !== undefined,
    rank: own?.rank ?? null,
    sentiment: searchResultRepo.get(searchResultId).sentiment ?? 1,
  }
}

/** Claims the answer's job for this re-analysis. Throws if the job is already pending or being processed. */
function takeOver(
  { jobRepo }: AnalysisDependencies,
  earlier: AnalysisJob | null,
  search_result_id: string,
  brand_id: string,
): AnalysisJob {
  if (earlier?.status === 'processing' && earlier.server_job_id)
    throw new AppError('conflict', '任务正在分析中，请勿重复提交')
  if (earlier?.status === 'processing' || earlier?.status === 'pending')
    throw new AppError('conflict', '任务正在处理中，请勿重复提交')
  const job = earlier ?? jobRepo.createIfAbsent({ search_result_id, brand_id })
  if (!job) throw new AppError('internal', '无法初始化重新分析任务记录')
  jobRepo.resetForReanalysis(job.id)
  return jobRepo.get(job.id)
}

async function getTokenOrThrow({ getAccessToken }: AnalysisDependencies): Promise<string> {
  const token = await getAccessToken()
  if (token) return token
  throw new AppError('no_access_token', '无法获取 LLM 服务 JWT Token')
}

const submit = (...[endpoint, token, submission]: Parameters<typeof submitJob>) =>
  submitJob(endpoint, token, submission).catch(error => {
    if (error instanceof AppError) throw error
    throw new AppError('internal', `重新分析任务提交失败: ${errorMessage(error)}`, undefined, {
      cause: error,
    })
  })

async function waitForResult(
  dependencies: AnalysisDependencies,
  token: string,
  jobId: string,
  serverJobId: string,
): Promise<ServerJob | undefined> {
  for (let poll = 0; poll < MAX_POLLS; poll++) {
    await wait(dependencies.reanalysisPollIntervalMs ?? POLL_INTERVAL_MS)
    try {
      token = (await dependencies.getAccessToken()) || token
      const reply = await getJob(dependencies, token, serverJobId)
      if (reply.status === 'succeeded' || reply.status === 'failed') return reply
    } catch (error) {
      log.warn('[SearchResultAnalysisService] 重新分析轮询异常:', { jobId, poll, error: errorMessage(error) })
    }
  }
}
