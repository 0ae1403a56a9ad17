import { lstatSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { AppError } from './app-error'

/** Returns the target's real path. Throws unless it is the root itself or inside the root. */
export function assertWithinRoot(root: string, target: string): string {
  const realTarget = realPath(target)
  const way = relative(realPath(root), realTarget)
  if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) throw outside()
  return realTarget
}

/** Resolves symbolic links. Trailing segments that do not exist yet are appended unchanged. */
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

/** Detects dangling links too: writing through one would create a file at its target. */
const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false

export const outside = () => new AppError('validation', 'Path traversal not allowed')
