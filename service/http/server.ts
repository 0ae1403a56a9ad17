import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { type Call, failure, type Handler, type Reply, type Routes, ServiceError } from './call'
import type { Misbehaviour } from './misbehaviour'

const BODY_LIMIT_BYTES = 16 * 1024 * 1024

/** What is served under one group of host names. */
export interface Site {
  routes: Routes
  /** How a failure looks outside the API. */
  errorPage(error: ServiceError): Reply
}

export interface ServerOptions {
  /** The site of a host name; none refuses the request, so that no foreign name can be pointed at us. */
  site(hostname: string): Site | undefined
  /** Origins of the application's window, the only foreign pages that may call the API. */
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

export function createSiteServer(options: ServerOptions) {
  const findHandler = routeFinder()
  return createServer(async (request, response) => {
    const url = parseUrl(request)
    const site = url && options.site(url.hostname)
    let reply: Reply
    try {
      if (!site) throw new ServiceError(421, 'unknown_host', '此服务不使用这个主机名')
      allowOrigin(request, response, url, options.pageOrigins)
      reply =
        request.method === 'OPTIONS'
          ? preflight(request)
          : await answer(request, response, url, site, findHandler, options)
    } catch (error) {
      const refusal = asServiceError(error)
      if (refusal.status === 500) console.error(`${request.method} ${url?.pathname} failed:`, error)
      const isApi = !site || url.pathname.startsWith('/api/')
      reply = isApi ? failure(refusal) : site.errorPage(refusal)
    }
    await send(response, reply)
  })
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  site: Site,
  findHandler: ReturnType<typeof routeFinder>,
  { misbehaviour, onRequest }: ServerOptions,
) {
  const method = request.method === 'HEAD' ? 'GET' : request.method!
  const found = findHandler(site.routes, method, url.pathname)
  if (!found) throw new ServiceError(404, 'not_found', '没有找到这个地址')

  const gone = new AbortController()
  response.once('close', () => gone.abort())
  const body = await readBody(request)
  onRequest?.({ method, path: url.pathname + url.search, headers: request.headers, body: body.toString() })
  const call: Call = { url, headers: request.headers, params: found.params, body, signal: gone.signal }
  return misbehaviour.around(found.route, () => found.handler(call))
}

function parseUrl({ url, headers }: IncomingMessage) {
  // Only the path is taken from the request line: its host could contradict the header.
  return url?.startsWith('/') && headers.host
    ? (URL.parse?.(`http://${headers.host}${url}`) ?? undefined)
    : undefined
}

/**
 * A page may call us when it is our own or the application's window; its origin is then answered by name. Any
 * other page is refused, also where its browser would hide the reply from it, since the call itself has effects.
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

function routeFinder() {
  const patterns = new WeakMap<Routes, { route: string; method: string; path: RegExp; handler: Handler }[]>()
  const compile = (routes: Routes) =>
    Object.entries(routes).map(([route, handler]) => {
      const [method, path] = route.split(' ')
      const source = path
        .replaceAll('.', '\\.')
        .replace(/:(\w+)/g, '(?<$1>[^/]+)')
        .replace('*', '(?<rest>.*)')
      return { route, method, path: new RegExp(`^${source}$`), handler }
    })
  return (routes: Routes, method: string, path: string) => {
    let compiled = patterns.get(routes)
    if (!compiled) patterns.set(routes, (compiled = compile(routes)))
    for (const { route, handler, ...pattern } of compiled) {
      const match = pattern.method === method && pattern.path.exec(path)
      if (match) return { route, handler, params: decodeParams(match.groups) }
    }
  }
}

function decodeParams(groups: Record<string, string> = {}) {
  try {
    return Object.fromEntries(Object.entries(groups).map(([name, text]) => [name, decodeURIComponent(text)]))
  } catch {
    throw new ServiceError(400, 'validation', '地址的编码无效')
  }
}

async function readBody(request: IncomingMessage) {
  const pieces: Buffer[] = []
  let length = 0
  for await (const piece of request) {
    length += piece.length
    if (length > BODY_LIMIT_BYTES) throw new ServiceError(413, 'too_large', '请求内容过大')
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

function asServiceError(error: unknown) {
  if (error instanceof ServiceError) return error
  return new ServiceError(500, 'internal', '服务内部出错，请稍后重试', { cause: error })
}

async function send(response: ServerResponse, { status, headers, body }: Reply) {
  response.writeHead(status, { 'X-Content-Type-Options': 'nosniff', ...headers })
  if (typeof body === 'string' || Buffer.isBuffer(body)) {
    response.end(body)
    return
  }
  try {
    for await (const piece of body) {
      if (response.destroyed) return
      if (!response.write(piece))
        await new Promise(resolve => response.once('drain', resolve).once('close', resolve))
    }
    response.end()
  } catch (error) {
    console.error('A reply broke off:', error instanceof Error ? error.message : error)
    response.destroy()
  }
}
