import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import type { log } from '../base/log'

export type Log = Pick<typeof log, 'info' | 'warn' | 'error'>

/**
 * The tables that are computed from the answers. A migration that changes their columns empties them, because start-up
 * counts all days anew when one is empty. Otherwise the past days would keep the new counter's default for ever.
 */
const INDEX_TABLES = ['geo_brand_indices', 'geo_emotion_indices', 'geo_preference_indices']

const columnsOf = (db: Database, table: string) =>
  db.prepare<[string], string>('SELECT group_concat(name) FROM pragma_table_info(?)').pluck().get(table)

interface MigrationOptions {
  folder: string
  log: Log
  onFailure: (name: string, error: unknown) => void
}

/**
 * Applies the missing migration files in name order, each in one transaction together with its record. After a
 * failure the later files wait for the next start, since they build on the failed one.
 */
export function migrate(db: Database, { folder, log, onFailure }: MigrationOptions) {
  db.exec(`CREATE TABLE IF NOT EXISTS _migrations (
    name TEXT NOT NULL PRIMARY KEY,
    applied_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  )`)
  const names = migrationFiles(folder, log)
  if (names?.length === 0) log.info('[AppDatabase] No migration files found.')

  const applied = new Set(db.prepare('SELECT name FROM _migrations').pluck().all())
  for (const name of names ?? []) {
    if (applied.has(name)) continue
    let sql: string
    try {
      sql = readFileSync(join(folder, name), 'utf8')
    } catch (error) {
      log.error(`[AppDatabase] Cannot read migration file ${name}:`, error)
      return
    }
    try {
      db.transaction(() => {
        const restoreMatches = name.startsWith('007_') ? setCitationMatchesAside(db) : undefined
        const indexColumns = INDEX_TABLES.map(table => columnsOf(db, table))
        db.exec(sql)
        restoreMatches?.()
        INDEX_TABLES.forEach((table, n) => {
          if (columnsOf(db, table) !== indexColumns[n]) db.exec(`DELETE FROM ${table}`)
        })
        db.prepare('INSERT INTO _migrations (name) VALUES (?)').run(name)
      })()
    } catch (error) {
      log.error(`[AppDatabase] Failed to apply migration ${name}:`, error)
      onFailure(name, error)
      return
    }
    log.info(`[AppDatabase] Applied migration: ${name}`)
  }
}

function migrationFiles(folder: string, log: Log) {
  if (!existsSync(folder)) {
    log.warn('[AppDatabase] Migrations directory not found:', folder)
    return
  }
  try {
    return readdirSync(folder)
      .filter(name => name.endsWith('.sql'))
      .sort()
  } catch (error) {
    log.warn('[AppDatabase] Cannot read migrations directory:', error)
  }
}

/**
 * Earlier versions continued after a failed migration, so a database can have the citation features and matches of
 * 010 before 007 rebuilds the publishes table. That rebuild would lose those columns and delete the matches, so both
 * are saved here and restored afterwards.
 */
function setCitationMatchesAside(db: Database) {
  const late = db
    .prepare("SELECT 1 FROM pragma_table_info('geo_article_publishes') WHERE name = 'canonical_url_hash'")
    .get()
  if (!late) return
  db.exec(`
    CREATE TEMP TABLE kept_features AS
      SELECT id, canonical_url_hash, content_id, normalized_title, root_domain FROM geo_article_publishes;
    CREATE TEMP TABLE kept_matches AS SELECT * FROM geo_article_publish_matches;
  `)
  return () =>
    db.exec(`
      ALTER TABLE geo_article_publishes ADD COLUMN canonical_url_hash TEXT;
      ALTER TABLE geo_article_publishes ADD COLUMN content_id TEXT;
      ALTER TABLE geo_article_publishes ADD COLUMN normalized_title TEXT;
      ALTER TABLE geo_article_publishes ADD COLUMN root_domain TEXT;
      UPDATE geo_article_publishes SET
        (canonical_url_hash, content_id, normalized_title, root_domain) =
        (kept.canonical_url_hash, kept.content_id, kept.normalized_title, kept.root_domain)
        FROM kept_features AS kept WHERE kept.id = geo_article_publishes.id;
      CREATE INDEX idx_ap_canonical_hash ON geo_article_publishes (canonical_url_hash);
      CREATE INDEX idx_ap_domain_content ON geo_article_publishes (root_domain, content_id);
      INSERT INTO geo_article_publish_matches SELECT * FROM kept_matches;
      DROP TABLE kept_features;
      DROP TABLE kept_matches;
    `)
}
