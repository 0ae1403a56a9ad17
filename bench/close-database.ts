import { copyFileSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AppDatabase } from '../main/db/app-database'
import { MAIN_DIR, silentLog } from '../main/db/testing'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'

/** Measures closing the database, which checkpoints the WAL. */
export default async function closeDatabase() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-close-'))
  const file = join(folder, 'velmora.db')
  const database = new AppDatabase({
    userDataDir: () => folder,
    scriptDir: MAIN_DIR,
    track() {},
    log: silentLog,
  })
  await database.initialize()
  const db = database.getInstance()
  db.pragma('wal_autocheckpoint = 0')
  const insert = db.prepare('INSERT INTO app_settings VALUES (?, ?)')
  for (let n = 0; n < 1000; n++) insert.run(`${n}`, 'x'.repeat(96_000))
  const size = statSync(`${file}-wal`).size / 1e6
  for (const suffix of ['', '-wal']) copyFileSync(file + suffix, join(folder, `copy.db${suffix}`))

  const start = performance.now()
  await database.close()
  const closed = performance.now()
  const shell = millisecondsInShell(join(folder, 'copy.db'), 'PRAGMA wal_checkpoint(TRUNCATE);')
  report(`closing with a write-ahead log of ${size.toFixed(0)} MB`, `${(closed - start).toFixed(0)} ms`)
  report('its checkpoint in the sqlite3 shell', `${shell.toFixed(0)} ms`)
  rmSync(folder, { recursive: true })
}
