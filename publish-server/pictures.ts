import { AppError } from '../common/app-error'
import { fetchWithLocalhost } from '../common/localhost-fetch'
import { putPicturesBack } from './received-pictures'

const DOWNLOAD_TIMEOUT_MS = 15_000
const MAX_DOWNLOAD_BYTES = 20 * 1024 * 1024

export interface Picture {
  type: string
  bytes: Buffer<ArrayBuffer>
}

/** Returns the picture of a data URI or a web address. */
export async function loadPicture(source: string): Promise<Picture> {
  if (/^https?:/i.test(source)) return download(source)
  const header = /^data:(image\/[\w.+-]+)(?:;[^,]*)?;base64,/i.exec(source)
  if (!header) throw new AppError('picture_unreadable', '找不到这张图片，或不支持它的格式')
  return {
    type: header[1].toLowerCase(),
    bytes: Buffer.from(putPicturesBack(source.slice(header[0].length)), 'base64'),
  }
}

async function download(url: string): Promise<Picture> {
  const response = await fetchWithLocalhost(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) })
  const type = response.headers.get('content-type')?.split(';')[0].trim().toLowerCase() ?? ''
  if (!response.ok || !response.body || !type.startsWith('image/')) {
    await response.body?.cancel()
    throw new AppError('picture_unreadable', '这个地址没有返回图片')
  }
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of response.body) {
    length += chunk.length
    if (length > MAX_DOWNLOAD_BYTES) throw new AppError('picture_unreadable', '图片超过 20MB')
    chunks.push(chunk)
  }
  return { type, bytes: Buffer.concat(chunks) }
}
