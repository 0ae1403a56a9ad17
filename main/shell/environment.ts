// Set-up that must happen before anything starts: environment files, the user-data folder and the engine's language.
import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { config } from 'dotenv'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'
import { setUserDataDir } from '../base/user-data'

/**
 * Reads ".env", which only sets missing variables, and then three files that override everything, including the real
 * environment.
 */
export function loadEnvFiles(root: string, mode: string) {
  const names = ['.env', '.env.local', `.env.${mode}`, `.env.${mode}.local`]
  for (const [index, name] of names.entries()) {
    const path = join(root, name)
    if (existsSync(path)) config({ path, override: index > 0, quiet: true })
  }
}

/** Chooses the folder for all persistent data, including that of the engines. */
export function chooseUserDataDir(application: Application): string {
  const dir = resolveUserDataPath(application)
  if (dir !== application.userDataPath) {
    application.userDataPath = dir
    log.info(`[velmora] Using custom userData path: ${dir}`)
  }
  setUserDataDir(dir)
  return dir
}

const USER_DATA_SWITCH = '--user-data-dir='

/** Returns the command-line argument with which another start finds this instance. */
export const userDataArgument = ({ userDataPath }: Pick<Application, 'userDataPath'>) =>
  USER_DATA_SWITCH + userDataPath

export function resolveUserDataPath(
  { defaultUserDataPath, isPackaged }: Pick<Application, 'defaultUserDataPath' | 'isPackaged'>,
  env = process.env,
  argv = process.argv,
): string {
  // The engines have a different working directory, so the path must be absolute.
  const argument = argv.find(text => text.startsWith(USER_DATA_SWITCH))
  if (argument) return resolve(argument.slice(USER_DATA_SWITCH.length))
  if (env.VELMORA_USER_DATA_DIR) return resolve(env.VELMORA_USER_DATA_DIR)
  const beside = (name: string) => join(dirname(defaultUserDataPath), name)
  if (env.VELMORA_INSTANCE_NAME) return beside(env.VELMORA_INSTANCE_NAME)
  return isPackaged ? defaultUserDataPath : beside('VelMora Dev')
}

export function setEngineSwitches(application: Application) {
  application.appendSwitch('lang', 'zh-CN')
  // The engine adds the quality values itself, so sites receive "zh-CN,zh;q=0.9,en;q=0.8".
  application.appendSwitch('accept-lang', 'zh-CN,zh,en')
  application.appendSwitch('disable-features', 'CalculateNativeWinOcclusion')
}
