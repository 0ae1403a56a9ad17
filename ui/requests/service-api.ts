import { toast } from 'sonner'
import { errorMessage } from '../../common/error-message'
import type { IpcResult } from '../../common/ipc/request'
import { parseJson } from '../../common/parse-json'
import { sliceText } from '../../common/slice-text'
import { desktopAPI, isDesktopMode, pageSettings } from '../bridge'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { RendererAppError } from './errors'
import { handleSessionInvalid } from './session'

const t = text('common')

export const API_BASE = `${pageSettings.serviceUrl.replace(/\/+$/, '')}/api/v1`

const HTTP_STATUS_TO_IPC_CODE: Record<number, string> = {
  400: 'validation',
  401: 'unauthorized',
  403: 'forbidden',
  404: 'not_found',
  409: 'conflict',
  429: 'rate_limit_exceeded',
  500: 'internal',
  502: 'service_unavailable',
  503: 'service_unavailable',
  504: 'service_unavailable',
}

/** The error codes for signing in. The sign-in screens show these errors themselves. */
const AuthErrorCode = {
  AUTH_EMAIL_REGISTERED: 'AUTH_001',
  AUTH_INVALID_CREDENTIALS: 'AUTH_002',
  AUTH_ACCOUNT_DISABLED: 'AUTH_003',
} as const
const silentCodes: unknown[] = Object.values(AuthErrorCode)

const signInPaths = ['/auth/login', '/auth/refresh', '/auth/register', '/auth/desktop/exchange']

type Query = Record<string, unknown>
type Reply<T> = Promise<IpcResult<T>>

/** Calls the service's API. A failure is returned as an error reply, reported and, unless silent, shown. */
export const apiGet = <T = unknown>(
  path: string,
  params?: Query,
  { silent = false, signal }: { silent?: boolean; signal?: AbortSignal } = {},
): Reply<T> => request(API_BASE + withQuery(path, params), { signal }, silent)
export const apiPost = <T = unknown>(path: string, body?: unknown): Reply<T> =>
  request(API_BASE + path, withBody('POST', body))
export const apiPut = <T = unknown>(path: string, body?: unknown): Reply<T> =>
  request(API_BASE + path, withBody('PUT', body))
export const apiDelete = <T = unknown>(path: string): Reply<T> =>
  request(API_BASE + path, { method: 'DELETE' })

const withBody = (method: string, body: unknown): RequestInit => ({
  method,
  headers: { 'Content-Type': 'application/json' },
  ...(body ? { body: JSON.stringify(body) } : {}),
})

function withQuery(path: string, params: Query = {}) {
  const given = Object.entries(params).filter(([, value]) => value !== null && value !== undefined)
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]))
  return given.length ? `${path}${path.includes('?') ? '&' : '?'}${query}` : path
}

async function request<T>(url: string, options: RequestInit, silent = false): Reply<T> {
  const token = isDesktopMode() ? await desktopAPI.auth.getAccessToken() : null
  const call = { url, method: options.method ?? 'GET', start: performance.now(), silent }
  try {
    const response = await send(url, options, token)
    if (response.status !== 401 || signInPaths.some(path => pathOf(url).endsWith(path)))
      return await read(response, call)
    return await retryWithNewToken(response, token, options, call)
  } catch (error) {
    return networkFailure(error, call)
  }
}

interface Call {
  url: string
  method: string
  start: number
  silent: boolean
}

/** Retries with a new token. If the refresh fails only temporarily, the call fails like any other network error. */
async function retryWithNewToken<T>(
  refused: Response,
  usedToken: string | null,
  options: RequestInit,
  call: Call,
): Reply<T> {
  try {
    const current = isDesktopMode() ? await desktopAPI.auth.getAccessToken() : null
    // Another request may have refreshed the token since this one was sent.
    if (!current || current === usedToken) await refreshOnce()
  } catch (error) {
    if (await handleSessionInvalid()) return read(refused, call)
    throw error
  }
  const token = isDesktopMode() ? await desktopAPI.auth.getAccessToken() : null
  return read(await send(call.url, options, token ?? usedToken), call)
}

const send = (url: string, options: RequestInit, token: string | null) =>
  fetch(url, {
    ...options,
    credentials: 'include',
    headers: { ...options.headers, ...(token && { Authorization: `Bearer ${token}` }) },
  })

let refreshPromise: Promise<void> | undefined

/** Shares one refresh between all concurrent requests. */
function refreshOnce() {
  refreshPromise ??= executeRefresh().finally(() => {
    refreshPromise = undefined
  })
  return refreshPromise
}

async function executeRefresh() {
  if (isDesktopMode()) {
    if (await desktopAPI.auth.deduplicatedRefreshAccessToken()) return
    throw new Error('Failed to refresh token')
  }
  const response = await send(`${API_BASE}/auth/refresh`, withBody('POST', undefined), null)
  if (!response.ok)
    throw new RendererAppError('no_access_token', 'Failed to refresh token', { httpStatus: response.status })
}

async function read<T>(response: Response, call: Call): Reply<T> {
  const body = await response.text()
  if (response.ok) return { data: body ? JSON.parse(body).data : undefined }

  const { status } = response
  const data: any = parseJson(body) ?? null
  const code = data?.code ?? null
  const message = displayText(data?.detail || data?.message || `API Error: ${status}`)
  const silent =
    call.silent || silentCodes.includes(code) || (code === null && call.url.includes('/auth/login'))
  report(call, {
    http_status: status,
    error_code: code ?? String(status),
    error_message: message,
    is_silent: silent,
  })
  if (!silent) toast.error(message)
  return {
    error: {
      code: HTTP_STATUS_TO_IPC_CODE[status] ?? 'internal',
      message,
      details: { httpStatus: status, originalDetail: message, originalData: data, originalCode: code },
    },
  }
}

function networkFailure(error: unknown, call: Call): IpcResult<never> {
  const message = errorMessage(error)
  report(call, {
    http_status: 0,
    error_code: 'NETWORK_ERROR',
    error_message: message,
    error_stack: error instanceof Error ? error.stack : undefined,
    is_silent: call.silent,
  })
  if (!call.silent) toast.error(t('networkError', { message }))
  return {
    error: {
      code: 'network_error',
      message,
      details: { httpStatus: 0, originalDetail: message, endpoint: pathOf(call.url) },
    },
  }
}

const report = (call: Call, failure: { error_message: string; [property: string]: unknown }) =>
  tracker.track('err_api_http_error', {
    process: 'renderer',
    endpoint: pathOf(call.url),
    http_method: call.method,
    ...failure,
    error_message: sliceText(failure.error_message, 0, 500),
    duration_ms: Math.round(performance.now() - call.start),
    has_timeout_guard: false,
  })

const pathOf = (url: string) => (URL.canParse(url) ? new URL(url).pathname : url.split('?')[0])

/** Converts the service's error detail to a string. For a list of field errors it names each field. */
function displayText(detail: unknown): string {
  if (Array.isArray(detail)) return detail.map(fieldError).join('; ')
  return typeof detail === 'object' ? JSON.stringify(detail) : String(detail)
}

function fieldError(error: unknown): string {
  if (typeof error !== 'object' || error === null) return String(error)
  const { loc = '', msg = '' } = error as { loc?: unknown; msg?: string }
  const location = Array.isArray(loc) ? loc.filter(part => part !== 'body').join('.') : String(loc)
  return location ? `${location}: ${msg}` : msg
}

/** Extracts the message from a service error's body, for callers that send their own requests. */
export function extractErrorMessage(body: any, fallback: string): string {
  if (typeof body?.message === 'string') return body.message
  const detail = Array.isArray(body?.detail) ? body.detail[0]?.msg : body?.detail
  return typeof detail === 'string' ? detail : fallback
}
