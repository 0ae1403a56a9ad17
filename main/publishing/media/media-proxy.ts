import { AppError } from '../../../common/app-error'
import { describeFetchFailure } from '../../../common/fetch-failure'
import {
  type ArticlePreview,
  type MediaPlatformItem,
  type MediaPlatformPage,
  type MediaPlatformQuery,
  splitCodes,
} from '../../../common/media-delivery'
import { serviceAddress } from '../../accounts/service-address'
import { authenticatedFetch, authenticatedFetchJson } from '../../accounts/service-client'
import { log } from '../../base/log'

const FILTERS = [
  'keyword',
  'industry',
  'pinned_ids',
  'source_platforms',
  'ai_platforms',
  'fans_num_codes',
  'publish_time_tier',
] as const

const TIMEOUT_MESSAGE = '获取媒体列表超时，请检查网络连接后重试'
const TOO_FREQUENT = '请求过于频繁，请稍后再试'

interface Envelope {
  code?: string | number | null
  message?: string
  error?: unknown
}

/** The service can report a failure in the envelope of a reply whose HTTP status is 200. */
export const hasFailureCode = ({ code }: Envelope) => code != null && ![0, 200].includes(Number(code))

/** Returns what the envelope of a reply holds, or throws the failure that it reports. */
export function openEnvelope(reply: any) {
  if (hasFailureCode(reply)) throw new AppError(String(reply.code), reply.message || '请求失败', reply.detail)
  return reply.data ?? reply
}

/** Reads the service's media catalogue and creates article previews, as the active account. */
export class MediaDeliveryProxyService {
  constructor(private readonly userDataDir: string) {}

  async getPlatforms(query: MediaPlatformQuery): Promise<MediaPlatformPage> {
    const { resource_kind, page_num = 1, page_size = 20 } = query
    const search = new URLSearchParams({ resource_kind, page_num: `${page_num}`, page_size: `${page_size}` })
    for (const name of FILTERS) {
      const value = query[name]?.trim()
      if (value) search.set(name, value)
    }
    const response = await authenticatedFetch(serviceAddress(`/api/v1/media-delivery/platforms?${search}`), {
      userDataPath: this.userDataDir,
      timeoutErrorMessage: TIMEOUT_MESSAGE,
    })
    const page = await readCataloguePage(response)
    const pinned = splitCodes(query.pinned_ids)
    const items: MediaPlatformItem[] = Array.isArray(page.items) ? page.items : []
    return {
      items: items.map(item => ({
        ...item,
        // An order is refused unless the codes are texts.
        code: String(item.code),
        is_pinned: pinned.includes(String(item.code)),
        is_source_recommended: !!item.is_source_recommended,
      })),
      total: numberOr(page.total, 0),
      page_num: numberOr(page.page_num, page_num),
      page_size: numberOr(page.page_size, page_size),
    }
  }

  async createArticlePreview(article: { title: string; content: string }): Promise<ArticlePreview> {
    const reply = await authenticatedFetchJson(serviceAddress('/api/v1/media-delivery/previews'), {
      userDataPath: this.userDataDir,
      method: 'POST',
      json: article,
    })
    const preview = openEnvelope(reply)
    const url = preview.preview_url
    return typeof url === 'string' && url.startsWith('/')
      ? { ...preview, preview_url: serviceAddress(url) }
      : preview
  }
}

const numberOr = (value: unknown, fallback: number) => Number(value) || fallback

async function readCataloguePage(response: Response): Promise<Record<string, unknown>> {
  const body = await response.json().catch(error => {
    if (describeFetchFailure(error).isTimeout) throw new AppError('timeout', TIMEOUT_MESSAGE)
  })
  if (response.ok && body && !hasFailureCode(body)) return body.data ?? body
  log.warn(`[MediaDeliveryProxyService] The catalogue replied with status ${response.status}:`, body)
  throw catalogueError(response, body ?? {})
}

function catalogueError({ ok, status }: Response, { code, message, error }: Envelope) {
  if (status === 401) return new AppError('unauthorized', '登录态已失效，请重新登录')
  if (status === 429) return new AppError('rate_limit_exceeded', TOO_FREQUENT)
  const errorText = !ok && typeof error === 'string' ? error : ''
  if (code === 'RATE_LIMITED' || (ok ? message?.includes('频率') : /rate limit/i.test(errorText)))
    return new AppError('rate_limit_exceeded', message || TOO_FREQUENT)
  return new AppError(
    'external_api_error',
    message || errorText || `获取媒体列表失败 (${(ok && code) || status})`,
  )
}
