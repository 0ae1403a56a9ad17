import { existsSync } from 'node:fs'
import { copyFile, mkdir, rm, symlink } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'

const database = '.pki/nssdb'
/** Holds the certificates and their trust settings. The private keys are in another file. */
const certificatesFile = 'cert9.db'
/** Fonts and KDE's proxy settings, which the engine looks for in the home folder whatever the XDG variables say. */
const linkedPaths = ['.fonts', '.fonts.conf', '.config/kioslaverc']

/**
 * Prepares a home folder whose certificate database has the user's trusted authorities but no private keys, and returns
 * the environment variables that make an engine use it. With a key, a site that asks for a client certificate would
 * open a chooser that nobody can see or close. Other systems than Linux have one store that cannot be hidden.
 */
export async function hideClientCertificates(engineHome: string): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return {}
  const home = homedir()
  const variables = {
    HOME: engineHome,
    XDG_CONFIG_HOME: process.env.XDG_CONFIG_HOME || join(home, '.config'),
    XDG_CACHE_HOME: process.env.XDG_CACHE_HOME || join(home, '.cache'),
    XDG_DATA_HOME: process.env.XDG_DATA_HOME || join(home, '.local/share'),
  }
  await rm(engineHome, { recursive: true, force: true, maxRetries: 3 })
  await mkdir(join(engineHome, database), { recursive: true, mode: 0o700 })

  const certificates = [join(home, database), join(variables.XDG_DATA_HOME, 'pki/nssdb')]
    .map(folder => join(folder, certificatesFile))
    .find(existsSync)
  // An unreadable database must not prevent the start: the engine could not have used it either.
  if (certificates) await copyFile(certificates, join(engineHome, database, certificatesFile)).catch(() => {})

  for (const path of linkedPaths.filter(path => existsSync(join(home, path)))) {
    await mkdir(dirname(join(engineHome, path)), { recursive: true })
    await symlink(join(home, path), join(engineHome, path))
  }
  return variables
}
