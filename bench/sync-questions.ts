/*
 * Times `syncQuestions` on a temporary database, then runs the SQL it issued in the sqlite3 shell
 * on a copy taken just before, so both start from the same rows. The second measurement needs the
 * rows that the first one saved.
 */
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { GeoQuestionsRepo } from '../main/db/geo-questions-repo'
import { insertBrand, migrateFully } from '../main/db/testing'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'

const QUESTIONS = 2000

/** Measures saving a whole question matrix: first with all questions new, then with every text edited. */
export default async function syncQuestions() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-questions-'))
  const file = join(folder, 'velmora.db')
  const copy = join(folder, 'copy.db')
  const statements: string[] = []
  // The semicolon lets the recorded statements be joined into one script for the shell.
  const db = new Database(file, { verbose: sql => statements.push(`${sql};`) })
  db.pragma('journal_mode = WAL')
  db.pragma('synchronous = NORMAL')
  migrateFully(db)
  insertBrand(db, 'b')

  const questions = new GeoQuestionsRepo(db)
  const measure = (name: string, items: Parameters<typeof questions.syncQuestions>[1]) => {
    // Moves the write-ahead log into the main file. Only that file is copied, so rows still in the
    // log would be missing from the copy.
    db.pragma('wal_checkpoint(TRUNCATE)')
    copyFileSync(file, copy)
    // Drops the setup and the checkpoint, which the shell must not repeat.
    statements.length = 0
    const start = performance.now()
    questions.syncQuestions('b', items)
    const time = performance.now() - start
    // SQLite keeps WAL mode in the file, but `synchronous` belongs to a connection, so the shell
    // has to set it again.
    const shell = millisecondsInShell(copy, ['PRAGMA synchronous = NORMAL;', ...statements].join('\n'))
    report(
      `${items.length} ${name} questions`,
      `${time.toFixed(0)} ms; sqlite3 shell: ${shell.toFixed(0)} ms`,
    )
  }
  const text = (n: number) => `家用净水器第${n}问：哪个牌子的滤芯更耐用？`
  measure(
    'new',
    Array.from({ length: QUESTIONS }, (_, n) => ({ question_content: text(n) })),
  )
  measure(
    'edited',
    questions.listByBrandId('b').map(({ id }, n) => ({ id, question_content: text(n) })),
  )
  db.close()
  rmSync(folder, { recursive: true })
}
