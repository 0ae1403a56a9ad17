import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'

/** Only `npm run release` writes this file into the application folder. */
const releaseMark = 'release.json'

interface Identity {
  name: string
  displayName: string
  version: string
  appPath: string
  isPackaged: boolean
}

/** Reads the nearest package.json above the main script. */
export function readIdentity(mainScript: string): Identity {
  let appPath = dirname(mainScript)
  while (!existsSync(join(appPath, 'package.json'))) {
    if (appPath === dirname(appPath)) throw new Error(`No package.json above ${mainScript}`)
    appPath = dirname(appPath)
  }
  const { productName, displayName, version } = JSON.parse(
    readFileSync(join(appPath, 'package.json'), 'utf8'),
  )
  const isPackaged = existsSync(join(appPath, releaseMark))
  return { name: productName, displayName, version, appPath, isPackaged }
}

export function userDataPathFor(name: string, env = process.env): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', name)
  if (process.platform === 'win32') return join(env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'), name)
  return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), name)
}

const systems: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
}

/** Predicts the engine's user agent before the engine has started. */
export function expectedUserAgent(browser: string | undefined, profileFolder: string): string {
  const major = (browser && browserVersion(browser, profileFolder))?.split('.')[0] ?? '0'
  const system = systems[process.platform] ?? 'X11; Linux x86_64'
  return `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`
}

function browserVersion(browser: string, profileFolder: string): string | undefined {
  const version = /\d+(\.\d+){3}/
  try {
    return readFileSync(join(profileFolder, 'Last Version'), 'utf8').match(version)?.[0]
  } catch {
    // The file does not exist before the first start.
  }
  try {
    // On Windows `--version` would open the browser, but a folder next to the executable is named after the version.
    return process.platform === 'win32'
      ? readdirSync(dirname(browser)).find(name => version.test(name))
      : execFileSync(browser, ['--version'], { encoding: 'utf8', stdio: 'pipe' }).match(version)?.[0]
  } catch {
    return undefined
  }
}
