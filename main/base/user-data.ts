// The paths of all persistent data. These functions only build paths; code that writes a file creates its folder.
import { join } from 'node:path'

let userDataDir: string | undefined

/** Start-up calls this before anything reads or writes in the user-data folder. */
export function setUserDataDir(dir: string) {
  userDataDir = dir
}

export function getUserDataDir(): string {
  if (!userDataDir) throw new Error('The user-data folder is not chosen yet')
  return userDataDir
}

export const getDatabasePath = (userData: string) => join(userData, 'velmora.db')
export const getLogsDir = (userData: string) => join(userData, 'logs')
export const getAuditLogPath = (userData: string) => join(userData, 'security-audit.log')
export const getPendingEventsPath = (userData: string) => join(userData, 'pending_telemetry.json')
export const getPowerSaveConfigPath = (userData: string) => join(userData, 'power-save-config.json')
export const getPaymentCopiesPath = (userData: string) => join(userData, 'media-payments.json')
export const getMetricsDir = (userData: string) => join(userData, 'metrics')

/** The folder with the accounts and records of the bundled local service. */
export const getLocalServiceDir = (userData: string) => join(userData, 'local-service')

export const getActiveAccountPath = (userData: string) => join(userData, 'active-account.json')
export const getAccountsDir = (userData: string) => join(userData, 'accounts')

/** Each account has its own folder, separate from the other accounts on this computer. */
export const getAccountDir = (userData: string, accountId: string) =>
  join(getAccountsDir(userData), accountId)
export const getAccessTokenPath = (userData: string, accountId: string) =>
  join(getAccountDir(userData, accountId), 'access-token.json')
export const getRefreshTokenPath = (userData: string, accountId: string) =>
  join(getAccountDir(userData, accountId), 'refresh-token.json')
export const getChatIndexPath = (userData: string, accountId: string) =>
  join(getAccountDir(userData, accountId), 'chat-index.json')
export const getUnsentInputDir = (userData: string, accountId: string) =>
  join(getAccountDir(userData, accountId), 'unsent-input')

/** The folder with the agent's state for one brand of one account. */
export const getBrandAgentDir = (userData: string, accountId: string, brandId: string) =>
  join(getAccountDir(userData, accountId), 'brands', brandId)
export const getCheckpointerDbPath = (userData: string, accountId: string, brandId: string) =>
  join(getBrandAgentDir(userData, accountId, brandId), 'checkpointer.db')
export const getStoreDbPath = (userData: string, accountId: string, brandId: string) =>
  join(getBrandAgentDir(userData, accountId, brandId), 'store.db')
export const getScreenshotDir = (userData: string, accountId: string, brandId: string) =>
  join(getBrandAgentDir(userData, accountId, brandId), 'screenshots')

/** The materials folder holds the brands' files and is shared by all accounts. */
export const getMaterialsDir = (userData: string) => join(userData, '.materials')
/** Returns the brand's file workspace when `root` is the materials folder. */
const getBrandRootDir = (root: string, brandId: string) => join(root, 'brands', brandId)
/** The brand id is used unchecked, so the caller must validate it first. */
export const getBrandDir = (userData: string, brandId: string) =>
  getBrandRootDir(getMaterialsDir(userData), brandId)
/** The folder with the scripts that users add as job tools. */
export const getJobsDir = (userData: string) => join(getMaterialsDir(userData), 'jobs', 'custom')
