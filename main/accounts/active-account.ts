import { readFileSync } from 'node:fs'
import { replaceFile } from '../../common/files'
import { log } from '../base/log'
import { getActiveAccountPath } from '../base/user-data'

/** `accountId` is the signed-in account. After a sign-out it is empty, and `signedOutAccountId` is the previous one. */
interface ActiveAccountRecord {
  accountId?: string
  signedOutAccountId?: string
}

export const getActiveAccountId = (userDataDir: string) => read(userDataDir).accountId || null

/** Returns the account that signed out last. The next sign-in clears it. */
export const getSignedOutAccountId = (userDataDir: string) => read(userDataDir).signedOutAccountId || null

export function setActiveAccountId(userDataDir: string, accountId: string) {
  write(userDataDir, { accountId })
}

/** Signs the active account out and records the sign-out, so that no other account becomes active automatically. */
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
