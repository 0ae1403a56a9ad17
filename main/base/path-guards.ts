// Every path that comes from the window's page is resolved inside one of the application's own folders. What counts is
// where a path really leads, links included.
import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, posix, relative, resolve, sep } from 'node:path'
import { AppError } from '../../common/app-error'
import { validateBrandId } from '../../common/ipc/guards'
import { KNOWLEDGE_PREFIX } from '../../common/knowledge'
import { getAccountDir, getBrandDir, getMaterialsDir } from './user-data'

/** The target's real path, when it is the root itself or lies below it. */
export function assertWithinRoot(root: string, target: string): string {
  const realTarget = realPath(target)
  const way = relative(realPath(root), realTarget)
  if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) throw outside()
  return realTarget
}

/**
 * A file of the materials folder. Whatever stands before "brands/" is ignored, so that an address of a brand's file
 * names the same file here, even one written on another computer.
 */
export function resolveLocalPath(userData: string, path: string): string {
  const text = decoded(path.replace(/^file:\/\//, '')).replaceAll('\\', '/')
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

/** The path may leave the brand's knowledge folder, but not the brand's folder. */
export function validateBrandKnowledgePath(userData: string, brandId: string, path: string) {
  const root = getBrandDir(userData, brandId)
  const belowBrand = path.startsWith(KNOWLEDGE_PREFIX) ? path : posix.join(KNOWLEDGE_PREFIX, path)
  assertWithinRoot(root, join(root, belowBrand))
}

/** What is missing at its end is taken as it is written, for it can only come to lie there. */
function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    const parent = dirname(path)
    if ((code !== 'ENOENT' && code !== 'ENOTDIR') || parent === path) throw outside()
    return isLink(path)
      ? realPath(resolve(realPath(parent), readlinkSync(path)))
      : join(realPath(parent), basename(path))
  }
}

/** One whose own target is missing: writing through it would make a file there. */
const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false

function decoded(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

function refuseAbsolute(path: string) {
  if (isAbsolute(path)) throw new AppError('validation', 'Absolute paths are not allowed')
}

const outside = () => new AppError('validation', 'Path traversal not allowed')
