import { AppError } from '../common/app-error'
import { fetchWithLocalhost } from '../common/localhost-fetch'
import type { PublishCookie } from '../common/platform-publish'
import type { PlatformAdapter } from './platforms'

const READ_TIMEOUT_MS = 20_000
const WRITE_TIMEOUT_MS = 10 * 60_000

/** Sends the requests that a practice content platform's own editor sends. */
export function practiceAdapter(origin: string, maxCovers: number): PlatformAdapter {
  async function send<Data>(
    path: string,
    cookies: PublishCookie[],
    content?: { type: string; body: string | Uint8Array<ArrayBuffer> },
  ) {
    const response = await fetchWithLocalhost(origin + path, {
      method: content ? 'POST' : 'GET',
      headers: {
        Cookie: cookies.map(({ name, value }) => `${name}=${value}`).join('; '),
        ...(content && { Origin: origin, 'Content-Type': content.type }),
      },
      body: content?.body,
      signal: AbortSignal.timeout(content ? WRITE_TIMEOUT_MS : READ_TIMEOUT_MS),
    })
    const { code, message, data } = (await response.json()) as { code: string; message: string; data: Data }
    if (!response.ok) throw new AppError(code, message)
    return data
  }

  return {
    maxCovers,

    async findUsername(cookies) {
      try {
        return (await send<{ name: string }>('/api/account', cookies)).name
      } catch (error) {
        if (!(error instanceof AppError && error.code === 'not_logged_in')) throw error
      }
    },

    async uploadPicture({ type, bytes }, cookies) {
      return (await send<{ url: string }>('/api/pictures', cookies, { type, body: bytes })).url
    },

    async post(article, cookies) {
      const { id, url, previewUrl } = await send<{ id: string; url: string; previewUrl?: string }>(
        '/api/articles',
        cookies,
        { type: 'application/json', body: JSON.stringify(article) },
      )
      return {
        platformArticleId: id,
        publishUrl: origin + url,
        previewUrl: previewUrl && origin + previewUrl,
      }
    },
  }
}
