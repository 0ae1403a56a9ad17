import { describeFetchFailure } from '../../common/fetch-failure'
import { serviceAddress } from '../accounts/service-address'
import type { AnalysisRequest, GeoContext } from './analysis-request'

const REQUEST_TIMEOUT_MS = 15_000
/** Error codes for a connection that was established and then broke. */
const BROKEN_OFF = ['UND_ERR_SOCKET', 'ECONNRESET', 'EPIPE']
const JOBS_PATH = '/api/v1/deep-analysis/jobs'

/** The service responded, but with an error or an unexpected body. */
class DeepAnalysisJobHttpError extends Error {
  override readonly name = 'DeepAnalysisJobHttpError'

  constructor(
    message: string,
    readonly status: number,
    readonly code?: string,
  ) {
    super(message)
  }
}

/** The request never reached the service. */
export class NoConnectionError extends Error {
  override readonly name = 'NoConnectionError'
}

/** The reply was not JSON, as with a gateway's error page. */
export class UnreadableReplyError extends Error {
  override readonly name = 'UnreadableReplyError'

  constructor(
    readonly isServerError: boolean,
    cause: Error,
  ) {
    super(cause.message, { cause })
  }
}

export interface JobSubmission {
  /** The service returns the same job for the same key. */
  idempotency_key: string
  request: AnalysisRequest
  geo_context: GeoContext | null
  usage_run_id: string
  usage_source: 'search_result_analysis'
}

export interface ServerJob {
  /** "pending", "running", "succeeded" or "failed". */
  status: string
  result: unknown
  errorCode: string | null
  errorMessage: string | null
}

/** The service endpoint that analyses answers. */
export interface DeepAnalysisEndpoint {
  serverUrl: string
  fetchFn?: typeof fetch
}

export async function submitJob(endpoint: DeepAnalysisEndpoint, token: string, submission: JobSubmission) {
  const data = await requestJson<{ job_id: string; status: string; reused: boolean }>(
    endpoint,
    JOBS_PATH,
    token,
    {
      method: 'POST',
      body: JSON.stringify(submission),
    },
  )
  return { jobId: data.job_id, status: data.status, reused: data.reused }
}

export async function getJob(
  endpoint: DeepAnalysisEndpoint,
  token: string,
  jobId: string,
): Promise<ServerJob> {
  const data = await requestJson<{
    status: string
    result?: unknown
    error_code?: string | null
    error_message?: string | null
  }>(endpoint, `${JOBS_PATH}/${encodeURIComponent(jobId)}`, token)
  return {
    status: data.status,
    result: data.result ?? null,
    errorCode: data.error_code ?? null,
    errorMessage: data.error_message ?? null,
  }
}

interface Envelope<Data> {
  code?: string | number | null
  message?: string
  data?: Data | null
}

/**
 * Returns the data of the response envelope. A response without a readable envelope throws an error without a status.
 */
async function requestJson<Data>(
  { serverUrl, fetchFn = fetch }: DeepAnalysisEndpoint,
  path: string,
  token: string,
  init: RequestInit = {},
): Promise<Data> {
  const response = await fetchFn(serviceAddress(path, serverUrl), {
    ...init,
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  }).catch(error => {
    const { code, message } = describeFetchFailure(error)
    throw error?.name === 'TimeoutError' || BROKEN_OFF.includes(code)
      ? error
      : new NoConnectionError(message, { cause: error })
  })
  const body = await response.json().catch(error => {
    throw new UnreadableReplyError(response.status >= 500, error)
  })
  const { code, message, data } = (body ?? {}) as Envelope<Data>
  if (response.ok && data != null && (code == null || Number(code) === 200)) return data
  throw new DeepAnalysisJobHttpError(
    message || `深度分析请求失败 HTTP ${response.status}`,
    response.status,
    code == null ? undefined : String(code),
  )
}

export const httpStatusOf = (error: unknown): number | undefined => {
  const status = (error as { status?: unknown } | null)?.status
  return typeof status === 'number' ? status : undefined
}
