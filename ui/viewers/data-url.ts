import { AppError } from '../requests/errors'

/** Decodes a data URL. The content policy forbids doing that with `fetch`. */
export function decodeDataUrl(url: string) {
  const comma = url.indexOf(',')
  if (!url.startsWith('data:') || comma < 0) throw new AppError('internal', 'Invalid data URL')
  const header = url.slice('data:'.length, comma)
  const body = url.slice(comma + 1)
  return {
    type: header.split(';')[0] || 'application/octet-stream',
    bytes: header.includes(';base64')
      ? decodeBase64(body)
      : new TextEncoder().encode(decodeURIComponent(body)),
  }
}

function decodeBase64(text: string) {
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index)
  return bytes
}
