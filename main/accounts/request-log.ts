import { describeFetchFailure } from '../../common/fetch-failure'
import { log } from '../base/log'

type LoggedRequest = RequestInit & {
  /** The request body to show in the log. */
  json?: unknown
}

let requestCount = 0

const isApiLogEnabled = () => ['true', '1'].includes(process.env.VELMORA_DEBUG_API_LOG ?? '')

/** Calls `fetch`. While request logging is on, the request and its response are also written to the daily log. */
export async function loggingFetch(url: string, { json, ...init }: LoggedRequest = {}): Promise<Response> {
  if (!isApiLogEnabled()) return fetch(url, init)

  const number = ++requestCount
  const shownUrl = formatUrlForLog(url)
  const method = (init.method ?? 'GET').toUpperCase()
  const body = formatBodyForLog(json ?? init.body)
  log.info(`[API Request #${number}] ${method} ${shownUrl}`, {
    method,
    url: shownUrl,
    headers: maskHeaders(init.headers),
    ...(body === undefined ? {} : { body }),
  })

  const startedAt = Date.now()
  try {
    const response = await fetch(url, init)
    const durationMs = Date.now() - startedAt
    // The response is logged in the background, because the caller may be reading a stream that lasts minutes.
    readText(response.clone()).then(text =>
      log.info(`[API Response #${number}] ${response.status} (${durationMs}ms) ${method} ${shownUrl}`, {
        status: response.status,
        statusText: response.statusText,
        durationMs,
        body: formatBodyForLog(text),
      }),
    )
    return response
  } catch (error) {
    const durationMs = Date.now() - startedAt
    log.error(`[API Error #${number}] (${durationMs}ms) ${method} ${shownUrl}`, {
      method,
      url: shownUrl,
      durationMs,
      error: describeFetchFailure(error).message,
    })
    throw error
  }
}

const readText = (response: Response) =>
  response.text().catch(error => `<Failed to read response body: ${error.message}>`)

function maskHeaders(headers?: HeadersInit): Record<string, string> {
  const shown = Object.fromEntries(new Headers(headers))
  if (shown.authorization) {
    const token = /^Bearer (.*)$/.exec(shown.authorization)?.[1]
    shown.authorization = token === undefined ? '***' : `Bearer ${maskToken(token)}`
  }
  return shown
}

const maskToken = (token: string) =>
  `${token.length > 20 ? `${token.slice(0, 8)}...${token.slice(-6)}` : '***'} (len: ${token.length})`

function formatBodyForLog(body: unknown): unknown {
  if (body === undefined || body === null) return undefined
  if (typeof body === 'string') {
    try {
      return withoutTokens(JSON.parse(body))
    } catch {
      return body
    }
  }
  const isPlain = Array.isArray(body) || Object.getPrototypeOf(body) === Object.prototype
  return isPlain ? withoutTokens(body) : `<${typeof body}>`
}

const withoutTokens = (value: unknown) =>
  JSON.parse(JSON.stringify(value), (key, field) =>
    /^(access|refresh)_token$/.test(key) && typeof field === 'string' ? maskToken(field) : field,
  )

/** Makes a URL readable by decoding percent escapes wherever the result stays unambiguous. */
function formatUrlForLog(url: string): string {
  const decode = (text: string) => decodeURI(text).replaceAll(/%2c/gi, ',')
  try {
    const isAbsolute = /^https?:\/\//i.test(url)
    const { origin, pathname, searchParams, hash } = new URL(url, 'http://relative.invalid')
    const query = [...searchParams].map(([name, value]) => `${name}=${value}`).join('&')
    return `${isAbsolute ? origin : ''}${decode(pathname)}${query && `?${query}`}${decodeURI(hash)}`
  } catch {
    try {
      return decode(url)
    } catch {
      return url
    }
  }
}
