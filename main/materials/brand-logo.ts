import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { AppError } from '../../common/app-error'
import { replaceFile } from '../../common/files'
import { assertWithinRoot } from '../../common/within-root'
import { getBrandDir } from '../base/user-data'

/** The logo formats in lookup order. An image of any other type is stored under the first extension. */
const mediaTypes = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
}
type Extension = keyof typeof mediaTypes
const extensions = Object.keys(mediaTypes) as Extension[]

/** Replaces the brand's logo. Without an image, the existing logo is deleted. */
export function saveBrandLogo(userData: string, brandId: string, dataUrl?: string | null) {
  if (!dataUrl) return deleteLogos(userData, brandId, extensions)
  const [, mediaType, body] = /^data:(image\/[\w.+-]+);base64,(.+)$/.exec(dataUrl) ?? []
  if (!body) throw new AppError('validation', 'Invalid data URL')
  const extension = extensions.find(name => mediaTypes[name] === mediaType) ?? extensions[0]
  replaceFile(logoPath(userData, brandId, extension), Buffer.from(body, 'base64'))
  const others = extensions.filter(name => name !== extension)
  deleteLogos(userData, brandId, others)
}

export function findBrandLogo(userData: string, brandId: string) {
  const extension = extensions.find(name => existsSync(logoPath(userData, brandId, name)))
  if (!extension) return
  const path = assertWithinRoot(getBrandDir(userData, brandId), logoPath(userData, brandId, extension))
  return { path, mediaType: mediaTypes[extension] }
}

function deleteLogos(userData: string, brandId: string, types: Extension[]) {
  for (const extension of types) rmSync(logoPath(userData, brandId, extension), { force: true })
}

const logoPath = (userData: string, brandId: string, extension: Extension) =>
  join(getBrandDir(userData, brandId), `logo.${extension}`)
