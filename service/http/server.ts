import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { failure, type Reply, type Routes, ServiceError } from './call'
import type { Misbehaviour } from './misbehaviour'
import { router } from './router'

/** The callers' `fetch` gives up after five minutes without a sign that the request is still being processed. */
const PROCESSING_INTERVAL_MS = 60_000
const BODY_LIMIT_BYTES = 16 * 1024 * 1024

/** What is served under one group of host names. */
export interface Site {
  routes: Routes
  /** The largest request body in bytes, for routes that need more than the default. */
  bodyLimits?: Record<string, number>
  /** Routes that accept "Origin: null". Any page can send that, so they must check a secret in the request. */
  nullOriginRoutes?: readonly string[]
  /** Renders an error for paths outside the API. */
  errorPage(error: ServiceError): Reply
}

interface ServerOptions {
  /** The sites by host name. Any other name is refused, which prevents DNS rebinding. */
  sites: ReadonlyMap<string, Site>
  /** Origins of the application's window, the only foreign pages that may call. */
  pageOrigins: readonly string[]
  misbehaviour: Misbehaviour
  onRequest?(request: ReceivedRequest): void
}

export interface ReceivedRequest {
  method: string
  path: string
  headers: IncomingMessage['headers']
  body: string
}

export function createSiteServer({ sites, pageOrigins, misbehaviour, onRequest }: ServerOptions) {
  const routers = new Map([...sites].map(([host, { routes }]) => [host, router(routes)]))

  const answer = async (request: IncomingMessage, response: ServerResponse, url: URL): Promise<Reply> => {
    const { headers, method = '' } = request
    const { nullOriginRoutes = [] } = sites.get(url.hostname)!
    if (headers.origin !== 'null' || !nullOriginRoutes.includes(`${method} ${url.pathname}`))
      allowOrigin(request, response, url, pageOrigins)
    if (method === 'OPTIONS') return preflight(request)
    const found = routers.get(url.hostname)!(method === 'HEAD' ? 'GET' : method, url.pathname)
    if (!found) throw new ServiceError(404, 'not_found', '没有找到这个地址')

    const gone = new AbortController()
    response.once('close', () => gone.abort())
    const body = await readBody(request, sites.get(url.hostname)!.bodyLimits?.[found.route])
    onRequest?.({ method, path: url.pathname + url.search, headers, body: body.toString() })
    const call = { url, headers, params: found.params, body, signal: gone.signal }
    const signs = setInterval(() => response.writeProcessing(), PROCESSING_INTERVAL_MS)
    try {
      return await misbehaviour.around(found.route, () => found.handler(call))
    } finally {
      clearInterval(signs)
    }
  }

  return createServer(async (request, response) => {
    const url = addressOf(request)
    const site = url && sites.get(url.hostname)
    if (!site) return send(response, failure(new ServiceError(421, 'unknown_host', '此服务不使用这个主机名')))
    const reply = await answer(request, response, url).catch(error => {
      const isRefusal = error instanceof ServiceError
      if (!isRefusal && !response.destroyed) console.error(`${request.method} ${url.pathname} failed:`, error)
      const refusal = isRefusal ? error : new ServiceError(500, 'internal', '服务内部出错，请稍后重试')
      return url.pathname.startsWith('/api/') ? failure(refusal) : site.errorPage(refusal)
    })
    await send(response, reply)
  })
}

function addressOf({ url, headers }: IncomingMessage) {
  // Only the path is taken from the request line: its host could contradict the header.
  const address = `http://${headers.host}${url}`
  return url?.startsWith('/') && URL.canParse(address) ? new URL(address) : undefined
}

/**
 * Allows requests from the service's own pages and from the application's window. Any other page is refused
 * even if its browser would hide the reply, because the request itself has effects.
 */
function allowOrigin(
  { headers }: IncomingMessage,
  response: ServerResponse,
  url: URL,
  pageOrigins: readonly string[],
) {
  const { origin } = headers
  if (origin && origin !== url.origin) {
    if (!pageOrigins.includes(origin))
      throw new ServiceError(403, 'foreign_origin', '不接受来自其他网页的请求')
    response.setHeader('Access-Control-Allow-Origin', origin)
    response.setHeader('Access-Control-Allow-Credentials', 'true')
    response.setHeader('Vary', 'Origin')
  }
  const embedded = headers['sec-fetch-site'] === 'cross-site' && headers['sec-fetch-mode'] !== 'navigate'
  if (!origin && embedded) throw new ServiceError(403, 'foreign_origin', '不接受来自其他网页的请求')
}

const preflight = ({ headers }: IncomingMessage): Reply => ({
  status: 204,
  headers: {
    'Access-Control-Allow-Methods': 'GET, POST, PUT, DELETE',
    'Access-Control-Allow-Headers': headers['access-control-request-headers'] ?? '',
    'Access-Control-Max-Age': 600,
  },
  body: '',
})

async function readBody(request: IncomingMessage, limitBytes = BODY_LIMIT_BYTES) {
  const pieces: Buffer[] = []
  let length = 0
  for await (const piece of request) {
    length += piece.length
    // Ending here would break the connection, and the sender might never read the reason.
    if (length <= limitBytes) pieces.push(piece)
  }
  if (length > limitBytes) throw new ServiceError(413, 'too_large', '请求内容过大')
  return Buffer.concat(pieces)
}

async function send(response: ServerResponse, { status, headers, body }: Reply) {
  response.writeHead(status, { 'X-Content-Type-Options': 'nosniff', ...headers })
  if (typeof body === 'string' || Buffer.isBuffer(body)) {
    response.end(body)
    return
  }
  const closed = new Promise(resolve => response.once('close', resolve))
  try {
    for await (const piece of body) {
      if (response.destroyed) return
      if (!response.write(piece))
        await Promise.race([closed, new Promise(resolve => response.once('drain', resolve))])
    }
    response.end()
  } catch (error) {
    console.error('A reply broke off:', error instanceof Error ? error.message : error)
    // Sends what was written, then closes without the end of the body, so that the caller sees an error.
    response.socket?.destroySoon()
  }
}
