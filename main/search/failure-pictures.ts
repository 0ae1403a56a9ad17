import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { AppError } from '../../common/app-error'
import { MS_PER_DAY } from '../../common/business-day'
import { assertWithinRoot } from '../../common/within-root'
import { log } from '../base/log'
import { getAccountsDir, getScreenshotDir } from '../base/user-data'
import type { SearchBrowser } from './search-browser'

/** Ids come from the service and the window, so characters that could escape the folder are replaced. */
export const safeFileName = (text: string) => text.replace(/[^\w-]/g, '_')

interface PictureNames {
  executionId?: string
  stepId?: string
  brandId?: string
}

export function generateScreenshotPath(folder: string, { executionId, stepId, brandId }: PictureNames = {}) {
  const names = executionId
    ? [executionId, stepId]
    : [brandId || 'screenshot', String(Date.now()), randomUUID().slice(0, 8)]
  return join(
    folder,
    `${names
      .filter(Boolean)
      .map(name => safeFileName(name!))
      .join('_')}.png`,
  )
}

/** Converts a screenshot's path to the path in the agent's file system. */
export function toVirtualPath(path: string, folder: string): string {
  const [from, to] = [folder, path].map(text => text.replaceAll('\\', '/'))
  const way = posix.relative(from, to)
  if (way.startsWith('..') || posix.isAbsolute(way))
    throw new AppError('validation', `Screenshot path is outside screenshot directory: ${path}`)
  return `/screenshots/${way}`
}

interface Owner {
  userDataDir: string
  accountId: string
  brandId: string
}

/** Saves a screenshot of the failed page and returns its path in the agent's file system. */
export async function captureFailure(
  browser: Pick<SearchBrowser, 'capturePage'>,
  { userDataDir, accountId, brandId }: Owner,
  names: PictureNames,
): Promise<string> {
  const folder = getScreenshotDir(userDataDir, accountId, safeFileName(brandId))
  const path = generateScreenshotPath(folder, names)
  assertWithinRoot(getAccountsDir(userDataDir), path)
  await browser.capturePage('auto_failure', { outputPath: path })
  return toVirtualPath(path, folder)
}

const KEPT_DAYS = 30

/** Deletes old screenshots, which would slowly fill the disk. Only the agent looks at them, in the run that takes them. */
export async function removeOldScreenshots(userDataDir: string) {
  const accounts = getAccountsDir(userDataDir)
  if (!existsSync(accounts)) return
  try {
    const files = await readdir(accounts, { recursive: true, withFileTypes: true })
    for (const { name, parentPath } of files) {
      if (!/[/\\]screenshots$/.test(parentPath) || !name.endsWith('.png')) continue
      const path = join(parentPath, name)
      if (Date.now() - (await stat(path)).mtimeMs > KEPT_DAYS * MS_PER_DAY) await rm(path)
    }
  } catch (error) {
    log.warn('[Screenshots] Old ones could not be deleted:', error)
  }
}
