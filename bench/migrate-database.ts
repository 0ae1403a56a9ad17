import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { MIGRATIONS_DIR, migrateFully } from '../main/db/testing'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'

const REFERENCES = 100_000

/** Measures migrating from the first schema version to the latest, with many references that have no channel. */
export default async function migrateDatabase() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-migrate-'))
  const [first, ...later] = readdirSync(MIGRATIONS_DIR).sort()
  const firstOnly = join(folder, 'first')
  mkdirSync(firstOnly)
  copyFileSync(join(MIGRATIONS_DIR, first), join(firstOnly, first))

  const file = join(folder, 'velmora.db')
  const db = new Database(file)
  db.pragma('journal_mode = WAL')
  db.pragma('synchronous = NORMAL')
  migrateFully(db, firstOnly)
  db.transaction(() => fill(db))()
  db.pragma('wal_checkpoint(TRUNCATE)')
  copyFileSync(file, join(folder, 'copy.db'))

  const start = performance.now()
  migrateFully(db)
  const time = performance.now() - start
  const shell = millisecondsInShell(
    join(folder, 'copy.db'),
    ['PRAGMA synchronous = NORMAL;', 'PRAGMA foreign_keys = ON;']
      .concat(later.map(name => `BEGIN;\n${readFileSync(join(MIGRATIONS_DIR, name), 'utf8')}\nCOMMIT;`))
      .join('\n'),
  )
  report(`${later.length} migrations over ${REFERENCES} references`, `${time.toFixed(0)} ms`)
  report('the same SQL in the sqlite3 shell', `${shell.toFixed(0)} ms`)
  db.close()
  rmSync(folder, { recursive: true })
}

function fill(db: Database.Database) {
  db.exec("INSERT INTO brands (id, name, created_at, updated_at) VALUES ('b', 'b', '', '')")
  const answer = db.prepare(
    `INSERT INTO search_results (id, brand_id, platform_code, completed_at, created_at, updated_at)
    VALUES (?, 'b', 'kimi', '', '', '')`,
  )
  const channel = db.prepare(
    "INSERT INTO geo_content_channels (id, domain, name, created_at, updated_at) VALUES (?, ?, '', '', '')",
  )
  const reference = db.prepare(
    `INSERT INTO search_result_refs (id, search_result_id, ref_url, url_hash, created_at, updated_at)
    VALUES (?, ?, ?, ?, '', '')`,
  )
  for (let n = 0; n < 200; n++) channel.run(`${n}`, `site${n}.com`)
  for (let n = 0; n < REFERENCES; n++) {
    if (n % 8 === 0) answer.run(`${n}`)
    reference.run(crypto.randomUUID(), `${n - (n % 8)}`, `https://site${n % 300}.com/article/${n}`, `${n}`)
  }
}
