import { cpSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { beforeEach, describe, expect, test } from 'vitest'
import { migrate } from './migrations'
import { insertBrand, MIGRATIONS_DIR, silentLog } from './testing'

const files = readdirSync(MIGRATIONS_DIR).sort()

let db: Database.Database
let folder: string
let failures: string[]

beforeEach(() => {
  db = new Database(':memory:')
  db.pragma('foreign_keys = ON')
  folder = mkdtempSync(join(tmpdir(), 'db-migrations-'))
  failures = []
  return () => {
    db.close()
    rmSync(folder, { recursive: true })
  }
})

/** Migrates the database as a start-up with these migration files would. */
function start(names = files) {
  rmSync(folder, { recursive: true })
  for (const name of names) cpSync(join(MIGRATIONS_DIR, name), join(folder, name))
  resume()
}

const resume = () => migrate(db, { folder, log: silentLog, onFailure: name => failures.push(name) })

const applied = () => db.prepare('SELECT name FROM _migrations ORDER BY name').pluck().all()
const rows = (sql: string) => db.prepare(sql).all() as Record<string, unknown>[]
const columns = (table: string) =>
  rows(`SELECT name, type FROM pragma_table_info('${table}')`) as { name: string; type: string }[]
const schema = () => rows("SELECT name, sql FROM sqlite_schema WHERE name NOT LIKE 'sqlite_%' ORDER BY name")

describe('a database of an earlier version', () => {
  /** Tables whose rows are not preserved: the indices are rebuilt, and the platforms come from the application. */
  const notKept = [
    '_migrations',
    'ai_platforms',
    'geo_brand_indices',
    'geo_emotion_indices',
    'geo_preference_indices',
  ]
  const userTables = () =>
    rows(
      "SELECT name FROM sqlite_schema WHERE type = 'table' AND sql NOT LIKE '%VIRTUAL%' AND name NOT LIKE '%fts_%'",
    )
      .map(({ name }) => name as string)
      .filter(name => !notKept.includes(name))

  /** Inserts two rows into every table, with a value in every column. */
  function fill() {
    const checked: Record<string, string> = {
      item_type: 'text',
      parse_status: 'pending',
      index_status: 'pending',
    }
    db.pragma('foreign_keys = OFF')
    for (const table of [
      ...userTables(),
      'geo_brand_indices',
      'geo_emotion_indices',
      'geo_preference_indices',
    ]) {
      const references = new Map(
        rows(`SELECT "from", "table" FROM pragma_foreign_key_list('${table}')`).map(key => [
          key.from,
          key.table,
        ]),
      )
      const names = columns(table)
      for (const n of [1, 2]) {
        const values = names.map(({ name, type }, index) => {
          if (references.has(name)) return `${references.get(name)} ${n}`
          if (name === 'id') return `${table} ${n}`
          if (table === 'knowledge_items' && name === 'status') return 'active'
          return checked[name] ?? (type === 'TEXT' ? `${name} ${n}` : index * 10 + n)
        })
        db.prepare(`INSERT INTO ${table} VALUES (${values.map(() => '?')})`).run(values)
      }
    }
    db.pragma('foreign_keys = ON')
    expect(db.pragma('foreign_key_check')).toEqual([])
  }

  const read = (tables: Map<string, string[]>) =>
    [...tables].map(([table, names]) => [table, rows(`SELECT ${names} FROM ${table} ORDER BY rowid`)])

  test.each(files.slice(0, -1).map((name, index) => [name, index + 1]))(
    'that ended with %s loses nothing',
    (_, count) => {
      start(files.slice(0, count as number))
      fill()
      const tables = new Map(userTables().map(table => [table, columns(table).map(({ name }) => name)]))
      const before = read(tables)
      start()
      expect(applied()).toEqual(files)
      expect(read(tables)).toEqual(before)
      expect(db.pragma('foreign_key_check')).toEqual([])
      expect(
        rows('SELECT code FROM ai_platforms WHERE is_active ORDER BY code').map(({ code }) => code),
      ).toEqual([...['doubao', 'kimi', 'qwen', 'yuanbao']])

      const upgraded = schema()
      db.close()
      db = new Database(':memory:')
      start()
      expect(upgraded).toEqual(schema())
    },
  )

  test('has an index table emptied by a new column, so that start-up counts the past days anew', () => {
    start()
    fill()
    writeFileSync(
      join(folder, '999_new.sql'),
      `ALTER TABLE geo_emotion_indices ADD COLUMN new_count INTEGER NOT NULL DEFAULT 0;
      UPDATE geo_brand_indices SET related_dialogues = 0;`,
    )
    resume()
    const count = (table: string) => rows(`SELECT 1 FROM ${table}`).length
    expect([
      ...['geo_brand_indices', 'geo_emotion_indices', 'geo_preference_indices', 'search_results'].map(count),
    ]).toEqual([2, 0, 2, 2])
  })
})

describe('corrections', () => {
  test('references get the channel whose domain is exactly their host', () => {
    start(files.slice(0, 2))
    insertBrand(db, 'b')
    db.exec(`
      INSERT INTO search_results (id, brand_id, platform_code, completed_at, created_at, updated_at)
        VALUES ('a', 'b', 'kimi', '', '', '');
      INSERT INTO geo_content_channels (id, domain, name, created_at, updated_at)
        VALUES ('plain', 'a.cn', '', '', ''), ('port', 'a.cn:81', '', '', '')`)
    const wanted = {
      'https://a.cn/x/y': 'plain',
      'HTTP://a.cn': 'plain',
      'https://a.cn:81/x': 'port',
      'https://A.cn/x': null,
      'https://www.a.cn/x': null,
      'ftp://a.cn/x': null,
    }
    const insert = db.prepare(
      `INSERT INTO search_result_refs (id, search_result_id, ref_url, content_channel_id, created_at, updated_at)
      VALUES (?, 'a', ?, ?, '', '')`,
    )
    for (const url of Object.keys(wanted)) insert.run(url, url, null)
    insert.run('resolved', 'https://a.cn', 'other')
    insert.run('none', null, null)
    start()
    expect(
      Object.fromEntries(
        rows('SELECT id, content_channel_id FROM search_result_refs').map(Object.values) as never,
      ),
    ).toEqual({ ...wanted, resolved: 'other', none: null })
  })

  test('an obsolete sentence is removed from task prompts', () => {
    start(files.slice(0, 3))
    insertBrand(db, 'b')
    const sentence = '若任务执行失败，则加载工作流自愈技能，尝试修复问题。'
    const prompts = [`先做。\n${sentence}`, ` ${sentence}先做。 ${sentence}再做。`, '先做。 ', null]
    for (const prompt of prompts)
      db.prepare(
        `INSERT INTO cron_tasks (id, brand_id, name, task_type, cron_expression, prompt, created_at, updated_at)
        VALUES (?, 'b', '', 'prompt', '', ?, '', 'old')`,
      ).run(`${prompt}`, prompt)
    start()
    expect(rows("SELECT prompt, updated_at = 'old' AS kept FROM cron_tasks ORDER BY rowid")).toEqual([
      { prompt: '先做。', kept: 0 },
      { prompt: '先做。再做。', kept: 0 },
      { prompt: '先做。 ', kept: 1 },
      { prompt: null, kept: 1 },
    ])
  })

  test('a thousand publish records get their origin', () => {
    start(files.slice(0, 6))
    insertBrand(db, 'b')
    const insert = db.prepare(
      `INSERT INTO geo_article_publishes (id, brand_id, doc_id, publish_url, url_hash, created_at, updated_at)
      VALUES (?, 'b', ?, ?, ?, '', '')`,
    )
    for (let n = 0; n < 1000; n++) insert.run(`${n}`, n % 4 ? `doc ${n}` : null, `https://a.cn/${n}`, `${n}`)
    start()
    expect(rows('SELECT source, count(*) AS count FROM geo_article_publishes GROUP BY source')).toEqual([
      { source: 'direct', count: 750 },
      { source: 'manual', count: 250 },
    ])
  })
})

describe('a migration that fails', () => {
  test('leaves no trace and postpones the later ones until the next start', () => {
    writeFileSync(join(folder, '001_a.sql'), 'CREATE TABLE a (x); INSERT INTO a VALUES (1);')
    writeFileSync(
      join(folder, '002_b.sql'),
      'DELETE FROM a; CREATE TABLE b (x); INSERT INTO missing VALUES (1);',
    )
    writeFileSync(join(folder, '003_c.sql'), 'CREATE TABLE c (x);')
    writeFileSync(join(folder, 'notes.txt'), 'no SQL')
    resume()
    resume()
    expect(failures).toEqual(['002_b.sql', '002_b.sql'])
    expect(applied()).toEqual(['001_a.sql'])
    expect(rows('SELECT x FROM a')).toHaveLength(1)

    writeFileSync(join(folder, '002_b.sql'), 'CREATE TABLE b (x);')
    resume()
    expect(applied()).toEqual(['001_a.sql', '002_b.sql', '003_c.sql'])
  })

  test('may have been skipped: citation matches survive the late rebuild of their articles', () => {
    const rebuild = files[6]
    start(files.filter(name => name !== rebuild))
    insertBrand(db, 'b')
    db.exec(`
      INSERT INTO search_results (id, brand_id, platform_code, completed_at, created_at, updated_at)
        VALUES ('a', 'b', 'kimi', '', '', '');
      INSERT INTO search_result_refs (id, search_result_id, created_at, updated_at) VALUES ('r', 'a', '', '');
      INSERT INTO geo_article_publishes
        (id, brand_id, publish_url, url_hash, created_at, updated_at, canonical_url_hash, content_id, root_domain)
        VALUES ('p', 'b', 'u', 'h', '', '', 'hash', 'content', 'a.cn'), ('q', 'b', 'v', 'i', '', '', NULL, NULL, NULL);
      INSERT INTO geo_article_publish_matches VALUES ('m', 'b', 'p', 'r', 'canonical_url', 1, 'then')`)
    const matches = rows('SELECT * FROM geo_article_publish_matches')
    start()
    expect(failures).toEqual([])
    expect(applied()).toEqual(files)
    expect(
      rows('SELECT id, source, canonical_url_hash, content_id, root_domain FROM geo_article_publishes'),
    ).toEqual([
      { id: 'p', source: 'manual', canonical_url_hash: 'hash', content_id: 'content', root_domain: 'a.cn' },
      { id: 'q', source: 'manual', canonical_url_hash: null, content_id: null, root_domain: null },
    ])
    expect(rows('SELECT * FROM geo_article_publish_matches')).toEqual(matches)

    const late = schema()
    db.close()
    db = new Database(':memory:')
    start()
    expect(late).toEqual(schema())
  })
})
