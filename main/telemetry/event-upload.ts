import { createHmac } from 'node:crypto'
import { AppError } from '../../common/app-error'
import { describeFetchFailure } from '../../common/fetch-failure'
import { setting } from '../../common/settings'
import type { TrackingQueueEvent } from './event-queue'

const UPLOAD_TIMEOUT_MS = 15_000

export const hashProfileId = (profileId: string) =>
  createHmac('sha256', setting('analyticsSalt')).update(profileId).digest('hex')

export function getUploadUrl(): string {
  const address = setting('analyticsUrl') || `${setting('serviceUrl').replace(/\/$/, '')}/api`
  return /\/(track|event)$/.test(address) ? address : `${address.replace(/\/$/, '')}/track`
}

export async function uploadEvent({ type, name, profile_id, properties, created_at }: TrackingQueueEvent) {
  const payload = {
    profileId: profile_id,
    ...(type === 'track' ? { name } : {}),
    properties: { ...JSON.parse(properties), __timestamp: created_at },
  }
  const clientSecret = setting('analyticsClientSecret')
  const url = getUploadUrl()
  let response: Response
  try {
    response = await fetch(url, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        'openpanel-client-id': setting('analyticsClientId'),
        ...(clientSecret ? { 'openpanel-client-secret': clientSecret } : {}),
      },
      body: JSON.stringify({ type, payload }),
      signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
    })
  } catch (error) {
    const { code, message } = describeFetchFailure(error)
    throw new AppError('network_error', message, { url, originalError: code || message }, { cause: error })
  }
  // Always read the whole body, so that the next event can reuse the connection.
  const body = await response.text().catch(() => '')
  if (response.ok) return
  throw new AppError('external_api_error', `Server returned status code ${response.status}: ${body}`, {
    status_code: response.status,
  })
}

/** Returns whether the endpoint is unreachable, in which case further events would fail too. */
export const isNetworkFailure = (error: unknown) =>
  error instanceof Error &&
  ((error as AppError).code === 'network_error' || /net::ERR_|timeout|ENOTFOUND/.test(error.message))
