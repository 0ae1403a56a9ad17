import { errorMessage } from '../../common/error-message'
import type { AnalysisJob } from '../db/analysis-job-repo'
import { NoConnectionError } from './deep-analysis-api'
import type { AnalysisDependencies } from './search-result-analysis-service'

const AUTH_RETRY_MAX = 2

/**
 * Retries a request with a new token, at most twice, when the service rejects the token. Returns null if the job has
 * failed because no token was accepted.
 */
export async function withValidToken<Reply>(
  { jobRepo, forceRefreshAccessToken }: AnalysisDependencies,
  { id }: AnalysisJob,
  token: string,
  request: (token: string) => Promise<Reply>,
  isTokenRefused: (error: unknown) => boolean,
): Promise<Reply | null> {
  for (let refreshes = 0; ; refreshes++) {
    let refusal: string
    try {
      return await request(token)
    } catch (error) {
      if (!isTokenRefused(error)) throw error
      refusal = errorMessage(error)
    }
    if (refreshes === AUTH_RETRY_MAX) {
      jobRepo.markFailed(id, `AUTH_UNAUTHORIZED: ${refusal}`)
      return null
    }
    const newToken = await forceRefreshAccessToken().catch(error => {
      if (error instanceof NoConnectionError) throw error
      refusal = errorMessage(error)
      return null
    })
    if (!newToken) {
      jobRepo.markFailed(id, `AUTH_REFRESH_FAILED: ${refusal}`)
      return null
    }
    token = newToken
  }
}
