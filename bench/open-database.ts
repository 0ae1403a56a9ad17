import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import { AppDatabase } from '../main/db/app-database'
import { MAIN_DIR, silentLog } from '../main/db/testing'
import { withAnswers } from './support/answers'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'

/** Measures opening the database, which every start checks before the window opens. */
export default async function openDatabase() {
  await withAnswers({ answers: 40_000, days: 365, competitors: 4, references: 8 }, async (db, file) => {
    db.close()
    const database = new AppDatabase({
      userDataDir: () => dirname(file),
      scriptDir: MAIN_DIR,
      track() {},
      log: silentLog,
    })
    const start = performance.now()
    await database.initialize()
    const opened = performance.now()
    await database.backup()
    const saved = performance.now()
    await database.close()
    const closed = performance.now()
    await database.initialize()
    const reopened = performance.now()
    await database.close()

    const size = statSync(file).size / 1e6
    const shell = millisecondsInShell(file, 'PRAGMA integrity_check;')
    report(`opening a database of ${size.toFixed(0)} MB`, `${(opened - start).toFixed(0)} ms`)
    report('the same with a backup, after a proper end', `${(reopened - closed).toFixed(0)} ms`)
    report('its full check in the sqlite3 shell', `${shell.toFixed(0)} ms`)
    report("the day's backup, checked", `${(saved - opened).toFixed(0)} ms`)
  })
}
