import { readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { AppError } from '../../common/app-error'
import { replaceFile, statIfThere } from '../../common/files'
import { validateFileName } from '../../common/ipc/guards'
import type { JobTool } from '../../common/ipc/requests-files'
import { getJobsDir } from '../base/user-data'

const EXTENSION = '.py'

/** Lists the scripts that the user added, sorted by name. */
export function listJobTools(userData: string): JobTool[] {
  const folder = getJobsDir(userData)
  if (!statIfThere(folder)) return []
  return readdirSync(folder, { withFileTypes: true })
    .filter(entry => entry.isFile() && entry.name.endsWith(EXTENSION))
    .map(entry => describe(folder, entry.name.slice(0, -EXTENSION.length)))
    .sort((a, b) => a.name.localeCompare(b.name))
}

export function saveJobTool(userData: string, name: string, content: string): JobTool {
  const folder = getJobsDir(userData)
  replaceFile(join(folder, validateFileName(name) + EXTENSION), content)
  return describe(folder, name)
}

export function deleteJobTool(userData: string, name: string) {
  const file = join(getJobsDir(userData), validateFileName(name) + EXTENSION)
  if (!statIfThere(file)) throw new AppError('not_found', `Tool '${name}' not found`)
  rmSync(file)
}

function describe(folder: string, name: string): JobTool {
  const path = join(folder, name + EXTENSION)
  const { birthtime, size } = statSync(path)
  return { name, path, createdAt: birthtime.toISOString(), size }
}
