import { hash } from 'node:crypto'
import { getDomain } from 'tldts'
import { CONTENT_ID_QUERY_KEYS, extractContentId, type QueryPair } from './content-id'

interface CanonicalUrl {
  /** The normalized URL, which is the same for all spellings of one page's address. */
  canonicalUrl: string
  /** The SHA-256 hash of the canonical URL. This is the value that is stored and compared. */
  canonicalHash: string
  rootDomain: string
  contentId: string | null
}

const MOBILE_PREFIXES = ['m.', 'wap.', 'mobile.', '3g.', 'touch.']
const CHANNEL_PREFIXES = ['news.', 'tech.', 'finance.', 'ent.']

/** Hosts that are treated as root domains, because unrelated services share their parent domain. */
const FORCED_ROOT_HOSTS = ['weixin.qq.com']

const IPV4_REGEX = /^\d{1,3}(?:\.\d{1,3}){3}$/

const CONTENT_PARAM_NAMES = new Set<string>([
  ...CONTENT_ID_QUERY_KEYS,
  '__biz',
  'mid',
  'idx',
  'p',
  'page',
  'page_no',
])

const TRACKING_OR_NOISE_PARAM = new RegExp(
  [
    '^(?:click|track|device|user|session|guid|ssid|gclid|bd_vid|adid|ad_id)',
    '^(?:from|source|utm_|spm|scm|share_|log_from|adtag|_trans_)',
    '(?:click|track|device|user)_?id|openid|ad_?id',
    'token|sign|nonce|auth|session',
    '^(?:wfr|kdurlshow|for)$',
  ].join('|'),
)

/** Reduces a URL to the values used to match cited references with published articles. */
function canonicalize(text: string | null | undefined): CanonicalUrl {
  const trimmed = (text ?? '').trim()
  if (!trimmed) return { canonicalUrl: '', canonicalHash: sha256(''), rootDomain: '', contentId: null }

  const url = parseUrl(/^https?:\/\//i.test(trimmed) ? trimmed : `https://${trimmed}`)
  if (!url) {
    const canonicalUrl = trimmed.toLowerCase().replace(/#.*$/s, '')
    return { canonicalUrl, canonicalHash: sha256(canonicalUrl), rootDomain: '', contentId: null }
  }

  const { hostname, search } = url
  const rootDomain =
    FORCED_ROOT_HOSTS.find(root => hostname === root || hostname.endsWith(`.${root}`)) ??
    rootDomainOf(hostname)
  const path = url.pathname.replace(/\/{2,}/g, '/').replace(/(?!^)\/$/, '')
  const kept = search ? contentParams(new URLSearchParams(search)) : []
  const contentId = extractContentId(path, kept, hostname)
  // If no known parameter identifies the content, keep the whole query: it may be all that distinguishes pages.
  const query = kept.length ? `?${new URLSearchParams(kept as [string, string][])}` : contentId ? '' : search

  const canonicalUrl = `https://${loginOf(url)}${reduceHost(hostname, rootDomain)}${path}${query}`
  return { canonicalUrl, canonicalHash: sha256(canonicalUrl), rootDomain, contentId }
}

export const UrlCanonicalizer = { canonicalize, extractContentId }

/** Returns the registrable domain of a URL. A subdomain of a hosting service counts as that service. */
export function normalizeDomain(url: string): string {
  return rootDomainOf(new URL(url).hostname)
}

/** Returns a content channel's display name. */
export function generateChannelName(domain: string): string {
  return domain.charAt(0).toUpperCase() + domain.slice(1)
}

function isTrackingOrNoiseParam(key: string): boolean {
  return TRACKING_OR_NOISE_PARAM.test(key.toLowerCase())
}

function isContentOrPaginationParam(key: string): boolean {
  const name = key.toLowerCase()
  return CONTENT_PARAM_NAMES.has(name) || (name.length >= 4 && name.endsWith('_id'))
}

function parseUrl(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

const sha256 = (text: string) => hash('sha256', text)

function rootDomainOf(hostname: string): string {
  const host = withoutPrefix(hostname, ['www.'])
  return IPV4_REGEX.test(host) ? host : (getDomain(host) ?? host)
}

function reduceHost(hostname: string, rootDomain: string): string {
  const host = withoutPrefix(withoutPrefix(hostname, ['www.']), MOBILE_PREFIXES)
  return host !== rootDomain && host.endsWith(rootDomain) ? withoutPrefix(host, CHANNEL_PREFIXES) : host
}

function withoutPrefix(host: string, prefixes: readonly string[]): string {
  const prefix = prefixes.find(start => host.startsWith(start) && host.length > start.length)
  return prefix ? host.slice(prefix.length) : host
}

function contentParams(params: URLSearchParams): QueryPair[] {
  const kept: QueryPair[] = []
  for (const [key, value] of params)
    if (isContentOrPaginationParam(key) && !isTrackingOrNoiseParam(key)) kept.push([key.toLowerCase(), value])
  return kept.sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0))
}

function loginOf({ href, username, password }: URL): string {
  if (!href.includes('@')) return ''
  return username || password ? `${username}${password && `:${password}`}@` : ''
}
