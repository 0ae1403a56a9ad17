import { mkdir, readFile, readlink, rm, unlink, writeFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

/** Preferences to merge into the profile. A function receives the current preferences. */
export type ProfileSettings = object | ((before: any) => object)

const lockFiles = ['SingletonLock', 'SingletonSocket', 'SingletonCookie']

const isListening = (socketPath: string) =>
  new Promise<boolean>(resolve => {
    const socket = connect(socketPath)
    socket.on('connect', () => resolve(true)).on('error', () => resolve(false))
    socket.unref()
    socket.on('connect', () => socket.destroy())
  })

/** On Windows the engine holds a lock file, which cannot be deleted as long as it runs. Elsewhere it has a socket. */
async function isInUse(folder: string) {
  const isLocked = await unlink(join(folder, 'lockfile')).then(
    () => false,
    error => ['EBUSY', 'EPERM'].includes(error.code),
  )
  if (isLocked) return true
  const socket = await readlink(join(folder, 'SingletonSocket')).catch(() => undefined)
  return socket !== undefined && (await isListening(socket))
}

/**
 * Prepares a profile and returns the folder to use. Waits briefly for an engine that is still exiting. If the profile
 * stays in use, a second folder is used.
 */
export async function openProfile(folder: string, settings: ProfileSettings = {}): Promise<string> {
  for (let tries = 0; await isInUse(folder); tries++) {
    if (tries === 20) return openProfile(`${folder}-2`, settings)
    await delay(50)
  }
  // The engine refuses to start if the lock has another host name, which happens after the computer is renamed.
  const lock = await readlink(join(folder, 'SingletonLock')).catch(() => undefined)
  if (lock && lock.replace(/-\d+$/, '') !== hostname())
    await Promise.all(lockFiles.map(name => rm(join(folder, name), { force: true })))
  await writeSettings(join(folder, 'Default', 'Preferences'), settings)
  return folder
}

export async function writeSettings(file: string, settings: ProfileSettings) {
  const before = await readFile(file, 'utf8')
    .then(JSON.parse)
    .catch(() => ({}))
  const after = merge(before, typeof settings === 'function' ? settings(before) : settings)
  if (JSON.stringify(after) === JSON.stringify(before)) return
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  await writeFile(file, JSON.stringify(after))
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function merge(target: unknown, source: unknown): unknown {
  if (!isRecord(target) || !isRecord(source)) return source
  const merged = { ...target }
  for (const [key, value] of Object.entries(source)) merged[key] = merge(target[key], value)
  return merged
}
