/** The environment variables through which a worker learns whom it serves and where its files are. */
export const WORKER_VARIABLES = {
  projectRoot: 'VELMORA_PROJECT_ROOT',
  checkpointerDbPath: 'VELMORA_CHECKPOINTER_DB_PATH',
  storeDbPath: 'VELMORA_STORE_DB_PATH',
  accessTokenFilePath: 'VELMORA_ACCESS_TOKEN_FILE_PATH',
  brandId: 'VELMORA_BRAND_ID',
  accountId: 'VELMORA_ACCOUNT_ID',
  screenshotsDir: 'VELMORA_SCREENSHOTS_DIR',
} as const

export type WorkerSettings = Record<keyof typeof WORKER_VARIABLES, string>
