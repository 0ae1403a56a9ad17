// Browsers send every name below "localhost" to the loopback address, but not every system's resolver does.
import { type IncomingMessage, request } from 'node:http'
import { Readable } from 'node:stream'

const MAX_REDIRECTS = 20
const REDIRECT_STATUSES = [301, 302, 303, 307, 308]
const STATUSES_WITHOUT_BODY = [204, 205, 304]

interface FetchOptions {
  method?: string
  headers?: Record<string, string>
  body?: string | Uint8Array<ArrayBuffer>
  redirect?: 'follow' | 'manual'
  signal?: AbortSignal
}

/** Works like `fetch`, and also reaches HTTP hosts below "localhost" on systems that cannot resolve them. */
export async function fetchWithLocalhost(
  address: string | URL,
  options: FetchOptions = {},
): Promise<Response> {
  let url = new URL(address)
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (url.protocol !== 'http:' || !url.hostname.endsWith('.localhost')) return fetch(url, options)
    const reply = await sendToLoopback(url, options)
    const { statusCode = 0, headers } = reply
    if (options.redirect === 'manual' || !headers.location || !REDIRECT_STATUSES.includes(statusCode))
      return toResponse(reply, url)
    reply.destroy()
    const next = new URL(headers.location, url)
    if (statusCode <= 303) options = { ...options, method: 'GET', body: undefined }
    if (next.origin !== url.origin) options = { ...options, headers: withoutCredentials(options.headers) }
    url = next
  }
  throw new TypeError('fetch failed', { cause: new Error('Too many redirects') })
}

const withoutCredentials = (headers: Record<string, string> = {}) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !/^(cookie|authorization)$/i.test(name)))

function sendToLoopback(url: URL, { method, headers, body, signal }: FetchOptions) {
  return new Promise<IncomingMessage>((resolve, reject) => {
    const target = { host: '127.0.0.1', port: url.port || 80, path: url.pathname + url.search }
    request({ ...target, method, headers: { ...headers, Host: url.host }, signal }, resolve)
      .on('error', cause =>
        reject(signal?.aborted ? signal.reason : new TypeError('fetch failed', { cause })),
      )
      .end(body)
  })
}

function toResponse(reply: IncomingMessage, url: URL) {
  const { statusCode: status = 0, statusMessage: statusText } = reply
  const headers = Object.entries(reply.headersDistinct).flatMap(([name, values = []]) =>
    values.map((value): [string, string] => [name, value]),
  )
  const hasBody = !STATUSES_WITHOUT_BODY.includes(status)
  if (!hasBody) reply.resume()
  const body = hasBody ? (Readable.toWeb(reply) as ReadableStream) : null
  return Object.defineProperty(new Response(body, { status, statusText, headers }), 'url', {
    value: url.href,
  })
}
