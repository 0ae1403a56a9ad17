/** SQLite keeps these beside a database. A leftover WAL would be applied to any file that replaces it. */
export const sideFiles = (file: string) => [`${file}-wal`, `${file}-shm`]

/** True when the file itself is damaged. After a lock, a read error or a full disk it may be intact. */
export const isDamage = (error: unknown) => /^SQLITE_(CORRUPT|NOTADB)/.test(errorCode(error) ?? '')

export const errorCode = (error: unknown) => {
  const code = (error as { code?: unknown } | null)?.code
  return typeof code === 'string' ? code : undefined
}
