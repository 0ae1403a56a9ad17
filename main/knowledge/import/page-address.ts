import { AppError } from '../../../common/app-error'
import { fileNameFromTitle } from '../../../common/file-names'
import { sliceText } from '../../../common/slice-text'

const TRACKING_PARAMS = [
  'utm_source',
  'utm_medium',
  'utm_campaign',
  'utm_term',
  'utm_content',
  'fbclid',
  'gclid',
]
const MAX_NAME_LENGTH = 30

export function validateUrl(text: string) {
  if (!URL.canParse(text)) throw new AppError('validation', 'URL 格式无效，请检查后重试。')
  if (!['http:', 'https:'].includes(new URL(text).protocol))
    throw new AppError('validation', '仅支持 http:// 和 https:// 的网页链接。')
}

/** Removes the tracking parameters, and the fragment unless it is a path, by which a site's script finds the page. */
export function normalizeUrl(text: string): string {
  const url = new URL(text)
  for (const name of TRACKING_PARAMS) url.searchParams.delete(name)
  if (!/^#!?\//.test(url.hash)) url.hash = ''
  return url.href
}

/** Returns a file name, without extension, for the address that the user entered. */
export function generateUrlFilename(text: string): string {
  const address = text
    .trim()
    .replace(/^https?:\/\//i, '')
    .replace(/\/$/, '')
  return fileNameFromTitle(sliceText(address, 0, MAX_NAME_LENGTH))
}
