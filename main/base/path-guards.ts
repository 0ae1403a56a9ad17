// Confines every path sent by the window's page to one of the application's own folders. Symbolic links are resolved
// before the check.
import { isAbsolute, join } from 'node:path'
import { AppError } from '../../common/app-error'
import { decodePath } from '../../common/decode-path'
import { validateBrandId } from '../../common/ipc/guards'
import type { KnowledgePath } from '../../common/knowledge-path'
import { assertWithinRoot, outside } from '../../common/within-root'
import { getAccountDir, getBrandDir, getMaterialsDir } from './user-data'

/**
 * Resolves a path inside the materials folder. Anything before "brands/" is ignored, so that the path of a brand's
 * file also works when it was written on another computer.
 */
export function resolveLocalPath(userData: string, path: string): string {
  const text = decodePath(path.replace(/^file:\/\//, '')).replaceAll('\\', '/')
  const [, brandId, rest] = /(?:^|\/)brands\/([^/]+)\/(.+)/s.exec(text) ?? []
  if (brandId) {
    validateBrandId(brandId)
    const root = getBrandDir(userData, brandId)
    return assertWithinRoot(root, join(root, rest))
  }
  refuseAbsolute(text)
  const root = getMaterialsDir(userData)
  return assertWithinRoot(root, join(root, text))
}

/** Resolves a file of the signed-in account ("accounts/…"), or else one of the materials folder. */
export function resolveAccountPath(userData: string, path: string, accountId: string | null): string {
  refuseAbsolute(path)
  const text = path.replaceAll('\\', '/')
  if (text.startsWith('accounts/')) {
    if (!accountId) throw outside()
    return assertWithinRoot(getAccountDir(userData, accountId), join(userData, text))
  }
  const root = getMaterialsDir(userData)
  return assertWithinRoot(root, join(root, text))
}

/** The path may point outside the brand's knowledge folder, but not outside the brand's folder. */
export function validateBrandKnowledgePath(userData: string, brandId: string, path: KnowledgePath) {
  const root = getBrandDir(userData, brandId)
  assertWithinRoot(root, join(root, path))
}

function refuseAbsolute(path: string) {
  if (isAbsolute(path)) throw new AppError('validation', 'Absolute paths are not allowed')
}
