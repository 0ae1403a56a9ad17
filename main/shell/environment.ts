// What the process finds around it before anything starts: environment files, the user-data folder, who it says it is.
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { config } from 'dotenv'
import type { Application } from '../../runtime/types'

/**
 * Reads ".env", which fills gaps only, then the three files that override whatever is set, the real environment
 * included.
 */
export function loadEnvFiles(root: string, mode: string) {
  const names = ['.env', '.env.local', `.env.${mode}`, `.env.${mode}.local`]
  for (const [index, name] of names.entries()) {
    const path = join(root, name)
    if (existsSync(path)) config({ path, override: index > 0, quiet: true })
  }
}

export function resolveUserDataPath(
  { defaultUserDataPath, isPackaged }: Pick<Application, 'defaultUserDataPath' | 'isPackaged'>,
  env = process.env,
): string {
  if (env.VELMORA_USER_DATA_DIR) return env.VELMORA_USER_DATA_DIR
  const beside = (name: string) => join(dirname(defaultUserDataPath), name)
  if (env.VELMORA_INSTANCE_NAME) return beside(env.VELMORA_INSTANCE_NAME)
  return isPackaged ? defaultUserDataPath : beside('VelMora Dev')
}
