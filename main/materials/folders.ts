import { mkdirSync, readdirSync } from 'node:fs'
import { join, posix } from 'node:path'
import { AppError } from '../../common/app-error'
import { statIfThere } from '../../common/files'
import type { FolderEntry } from '../../common/ipc/requests-files'
import { KNOWLEDGE_SYSTEM_DIR_PATHS } from '../../common/knowledge'
import { assertWithinRoot } from '../../common/within-root'
import { log } from '../base/log'
import { getBrandDir, getMaterialsDir } from '../base/user-data'

export function ensureVelmoraDirs(userData: string) {
  for (const folder of ['channels', 'jobs/system', 'jobs/custom'])
    mkdirSync(join(getMaterialsDir(userData), folder), { recursive: true })
}

/** Creates a new brand's folder, including the folders of its knowledge base. */
export function seedBrandDirs(userData: string, brandId: string) {
  try {
    for (const folder of KNOWLEDGE_SYSTEM_DIR_PATHS)
      mkdirSync(join(getBrandDir(userData, brandId), folder), { recursive: true })
  } catch (error) {
    const message = (error as Error).message || 'Unknown error'
    log.error(`[IPC] Failed to seed brand dirs: ${message}`)
    throw new AppError('internal', 'Failed to seed brand dirs', { error: message })
  }
}

/** Lists a folder inside the materials folder, with subfolders first. */
export function listDirChildren(userData: string, relDir: string, hideDot = false): FolderEntry[] {
  const root = getMaterialsDir(userData)
  const folder = assertWithinRoot(root, join(root, relDir))
  const found = statIfThere(folder)
  if (!found) return []
  if (!found.isDirectory()) throw new AppError('validation', 'Not a directory')
  return readdirSync(folder, { withFileTypes: true })
    .filter(({ name }) => !(hideDot && name.startsWith('.')))
    .map<FolderEntry>(entry => ({
      name: entry.name,
      kind: entry.isDirectory() ? 'dir' : 'file',
      relPath: posix.join(relDir.replaceAll('\\', '/'), entry.name),
    }))
    .sort((a, b) => a.kind.localeCompare(b.kind) || a.name.localeCompare(b.name))
}
