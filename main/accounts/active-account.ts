import { readFileSync } from 'node:fs'
import { replaceFile } from '../base/files'
import { log } from '../base/log'
import { getActiveAccountPath, getUserDataDir } from '../base/user-data'

/** `accountId` names who is signed in; after a sign-out it is empty and `signedOutAccountId` names who was. */
interface ActiveAccountRecord {
  accountId?: string
  signedOutAccountId?: string
}

export const getActiveAccountId = (userDataDir: string) => read(userDataDir).accountId || null

/** The account that signed out last, until the next sign-in. */
export const getSignedOutAccountId = (userDataDir: string) => read(userDataDir).signedOutAccountId || null

/** The same for the running application's own user-data folder, where there is one. */
export function getDefaultActiveAccountId(userDataDir?: string) {
  try {
    return getActiveAccountId(userDataDir ?? getUserDataDir())
  } catch {
    return null
  }
}

export function setActiveAccountId(userDataDir: string, accountId: string) {
  write(userDataDir, { accountId })
}

/** Signs the active account out. That it did is remembered, so that no other account takes its place unasked. */
export function clearActiveAccountId(userDataDir: string) {
  const accountId = getActiveAccountId(userDataDir)
  if (accountId) write(userDataDir, { accountId: '', signedOutAccountId: accountId })
}

function read(userDataDir: string): ActiveAccountRecord {
  try {
    return JSON.parse(readFileSync(getActiveAccountPath(userDataDir), 'utf8')) ?? {}
  } catch {
    return {}
  }
}

function write(userDataDir: string, record: ActiveAccountRecord) {
  try {
    replaceFile(getActiveAccountPath(userDataDir), JSON.stringify(record, null, 2))
  } catch (error) {
    log.error('[IPC] Failed to write active-account.json:', error)
  }
}
