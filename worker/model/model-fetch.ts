import { setTimeout as sleep } from 'node:timers/promises'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { RuntimeMetric } from '../../common/agent/messages'
import { AppError } from '../../common/app-error'
import { describeFetchFailure } from '../../common/fetch-failure'
import { isSilence, MODEL_SILENT } from '../../common/model-silence'
import { backOffDelay, parseRetryDelay, RUN_PAUSE_HEADER } from '../../common/retry-delay'
import { fieldsOf } from '../../common/unknown-values'
import { untilAborted } from '../../common/until-aborted'
import { log } from '../log'
import type { Acquire, Grant } from './limiter'
import { injectUsageContext, wrapErrorResponse } from './proxy-format'

interface Dependencies {
  acquireToken: Acquire
  requestTokenRefresh(): Promise<string>
  reportMetrics(metric: RuntimeMetric): void
}

type Url = Parameters<typeof fetch>[0]

/** Fails with an `AppError` when no reply comes, unless the request was cancelled. */
const send = (url: Url, options: RequestInit) =>
  fetch(url, options).catch(cause => {
    options.signal?.throwIfAborted()
    if (isSilence(cause)) throw new AppError('LLM_UNREACHABLE', MODEL_SILENT, undefined, { cause })
    throw new AppError('network_error', describeFetchFailure(cause).message, undefined, { cause })
  })

const askedPauseMs = ({ headers }: Response) => Number(headers.get(RUN_PAUSE_HEADER)) * 1000

/** Providers ask for a short wait and a repetition. Only a refused key, which the service reports with 502, stays refused. */
async function isPassing(response: Response) {
  if (![500, 502, 503, 504].includes(response.status) || askedPauseMs(response)) return false
  const reply = await response
    .clone()
    .json()
    .catch(() => undefined)
  return fieldsOf(reply).code !== 'LLM_KEY_REFUSED'
}

/** Returns the fetch function of the model client. It is the only layer that repeats model requests. */
export function createModelFetch({
  acquireToken,
  requestTokenRefresh,
  reportMetrics,
}: Dependencies): typeof fetch {
  async function takeToken(signal?: AbortSignal) {
    const token = await acquireToken(signal).catch(() => signal?.throwIfAborted())
    if (token) reportMetrics({ type: 'llm_queue_wait', ...token.wait })
    else log.warn('[Agent Runtime] Acquire LLM Token timeout. Proceeding without limit.')
    return token || undefined
  }

  async function sendWithRetries(url: Url, options: RequestInit): Promise<Response> {
    const signal = options.signal ?? undefined
    const { MAX_RETRY_ATTEMPTS, MAX_TOTAL_WAIT_MS } = LLM_CONFIG
    let deadline: number | undefined
    /** Counts from the first failure, because a busy server may let a request wait for minutes before it refuses it. */
    const remainingMs = () => (deadline ??= performance.now() + MAX_TOTAL_WAIT_MS) - performance.now()
    let lastDelayMs = 0
    let token: Grant | undefined
    const releaseToken = () => {
      token?.release().catch(() => {})
      token = undefined
    }

    try {
      for (let attempt = 1; ; attempt++) {
        const mayRepeat = () => attempt < MAX_RETRY_ATTEMPTS && remainingMs() > 0 && !signal?.aborted
        const wait = async (wantedMs: number, reason: 'network_error' | '429') => {
          const delayMs = Math.round(Math.min(wantedMs, remainingMs()))
          const what = reason === '429' ? 'LLM returned 429' : 'Network error'
          log.warn(
            `[Agent Runtime] ${what}, retrying in ${delayMs}ms (attempt ${attempt}/${MAX_RETRY_ATTEMPTS})...`,
          )
          reportMetrics({ type: 'llm_retry', attempt, delayMs, reason })
          return sleep(delayMs, delayMs, { signal })
        }

        // After a network failure the last token is kept until now, which slows all workers down during an outage.
        const nextToken = takeToken(signal)
        releaseToken()
        token = await nextToken
        const response = await send(url, options).catch(error => {
          if (!mayRepeat()) throw error
        })
        if (!response || (mayRepeat() && (await isPassing(response)))) {
          await wait(backOffDelay(attempt), 'network_error')
          continue
        }
        releaseToken()
        if (response.status !== 429) return response
        if (!mayRepeat()) {
          reportMetrics({ type: 'llm_retry_exhausted', totalAttempts: attempt, lastDelayMs })
          return response
        }
        response.body?.cancel().catch(() => {})
        lastDelayMs = await wait(parseRetryDelay(response.headers) ?? backOffDelay(attempt), '429')
      }
    } finally {
      releaseToken()
    }
  }

  async function repeatWithFreshToken(url: Url, options: RequestInit, refusal: Response): Promise<Response> {
    log.warn('[Agent Runtime] LLM returned 401, triggering reactive token refresh...')
    try {
      const headers = new Headers(options.headers)
      const token = await untilAborted(requestTokenRefresh(), options.signal ?? undefined)
      headers.set('Authorization', `Bearer ${token}`)
      return await send(url, { ...options, headers })
    } catch (error) {
      options.signal?.throwIfAborted()
      log.error('[Agent Runtime] Reactive token refresh failed:', error)
      // An unreachable service has not refused the session, so the user must not be told to sign in again.
      if (error instanceof AppError && error.code === 'network_error') throw error
      return refusal
    }
  }

  return async (url, plainOptions) => {
    const options = injectUsageContext(plainOptions)
    for (let attempt = 1; ; attempt++) {
      const reply = await sendWithRetries(url, options)
      const response = reply.status === 401 ? await repeatWithFreshToken(url, options, reply) : reply
      const delayMs = askedPauseMs(response)
      if (!delayMs) return wrapErrorResponse(response)
      log.warn(`[Agent Runtime] The model can't be reached, waiting ${delayMs}ms...`)
      reportMetrics({ type: 'llm_retry', attempt, delayMs, reason: 'network_error' })
      await sleep(delayMs, undefined, { signal: options.signal ?? undefined })
    }
  }
}
