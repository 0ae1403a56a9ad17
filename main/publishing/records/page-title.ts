import { AppError } from '../../../common/app-error'
import { describeFetchFailure } from '../../../common/fetch-failure'
import { fetchWithLocalhost } from '../../../common/localhost-fetch'
import type { StoredPublishRecord } from '../../../common/publish-records'
import { setting } from '../../../common/settings'
import { sliceText } from '../../../common/slice-text'

const TITLE_FETCH_TIMEOUT_MS = 8000
/** Some sites put more than a megabyte of scripts in front of the title. */
const MAX_PAGE_BYTES = 4 * 1024 * 1024
const MAX_TITLE_LENGTH = 500

/** Many content sites refuse clients that do not look like a browser. */
const DESKTOP_USER_AGENT =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36'
const TOUTIAO_MOBILE_USER_AGENT =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 16_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/16.0 Mobile/15E148 Safari/604.1'

interface CheckTarget {
  url: string
  userAgent?: string
}

/** Returns the page whose title shows whether an article is online. */
export function resolveCheckUrl(
  record: Partial<Pick<StoredPublishRecord, 'publisher' | 'publish_url' | 'platform_article_id'>>,
): CheckTarget {
  const url = record.publish_url ?? ''
  const id = record.platform_article_id || url.match(/\/(?:article\/|i)(\d+)/)?.[1]
  if (record.publisher !== 'toutiaohao' || !id) return { url }
  return {
    url: `https://${setting('toutiaoMobileHost')}/i${encodeURIComponent(id)}/`,
    userAgent: TOUTIAO_MOBILE_USER_AGENT,
  }
}

/** Returns null for a page without a title or with an error status. Throws only when the page cannot be reached. */
export async function fetchPageTitle(
  { url, userAgent = DESKTOP_USER_AGENT }: CheckTarget,
  timeoutMs = TITLE_FETCH_TIMEOUT_MS,
): Promise<string | null> {
  if (!URL.canParse(url)) throw new AppError('validation', '请输入有效的网址')
  try {
    const response = await fetchWithLocalhost(url, {
      headers: {
        'User-Agent': userAgent,
        Accept: 'text/html,*/*;q=0.8',
        'Accept-Language': 'zh-CN,zh;q=0.9',
      },
      signal: AbortSignal.timeout(timeoutMs),
    })
    const contentType = response.headers.get('Content-Type') ?? 'text/html'
    if (!response.ok || !response.body || !/html/i.test(contentType)) {
      await response.body?.cancel()
      return null
    }
    return await titleOf(decode(await readBeginning(response.body), contentType))
  } catch (error) {
    const { isTimeout, message } = describeFetchFailure(error)
    throw new AppError(isTimeout ? 'timeout' : 'network_error', `无法打开该网页：${message}`, undefined, {
      cause: error,
    })
  }
}

async function readBeginning(body: AsyncIterable<Uint8Array>) {
  const pieces: Uint8Array[] = []
  let length = 0
  for await (const piece of body) {
    pieces.push(piece)
    length += piece.length
    if (length >= MAX_PAGE_BYTES) break
  }
  return Buffer.concat(pieces)
}

/** Uses the character set that the header or the page declares. Without one, the page is UTF-8 or else GBK. */
function decode(bytes: Buffer, contentType: string) {
  const declared =
    contentType.match(/charset=["']?([\w-]+)/i) ??
    bytes.toString('latin1', 0, 4096).match(/<meta[^>]+charset\s*=\s*["']?([\w-]+)/i)
  const charset = declared?.[1] ?? 'utf-8'
  try {
    // In streaming mode a character that was cut off at the end is no error.
    return new TextDecoder(charset, { fatal: !declared }).decode(bytes, { stream: true })
  } catch {
    return new TextDecoder(declared ? 'utf-8' : 'gb18030').decode(bytes)
  }
}

/** Matches title and meta tags, and the elements in which they do not count. Its time must stay linear for any page. */
const TITLE_MARKUP =
  /<!--.*?(?:-->|$)|<(script|style|svg)\b.*?(?:<\/\1|$)|(<title\b[^<>]*>[^<]*<\/title>|<meta\b[^<>]*>)/gis

/** Falls back to the sharing title, because some sites fill in the page title by script. */
async function titleOf(html: string) {
  // Parsing a whole page would block the main process, so only these tags are parsed.
  const tags = Array.from(html.matchAll(TITLE_MARKUP), match => match[2] ?? '')
    .filter(tag => /^<title|og:title/i.test(tag))
    .slice(0, 10)
  const { parseHTML } = await import('linkedom')
  const { document } = parseHTML(`<html><head>${tags.join('')}</head></html>`)
  const titles = [
    document.querySelector('title')?.textContent,
    document.querySelector('meta')?.getAttribute('content'),
  ]
  const title = titles.map(text => text?.replace(/\s+/g, ' ').trim()).find(Boolean)
  return title ? sliceText(title, 0, MAX_TITLE_LENGTH) : null
}
