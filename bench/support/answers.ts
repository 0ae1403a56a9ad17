/*
 * Builds a temporary SQLite database through the application's own configuration and migrations,
 * fills it with generated answers, and hands it to a benchmark. `fill` writes the rows in one
 * transaction and derives nearly every value from the answer's index, so the distribution is the
 * same in each run, though row ids are random. While `statementsOf` runs its work, the database's
 * trace is collected, and `repairTruncation` makes the shortened statements runnable again. The
 * file is deleted once the benchmark ends or fails.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { MS_PER_DAY } from '../../common/business-day'
import {
  HISTORICAL_MENTION_REPAIR_SETTING_KEY,
  TARGET_REPAIR_VERSION,
} from '../../main/analysis/historical-mention-repair-service'
import { configure } from '../../main/db/app-database'
import { AppSettingsRepo } from '../../main/db/app-settings-repo'
import { migrate } from '../../main/db/migrations'
import {
  CITATION_MATCHES_MIGRATION_SETTING_KEY,
  TARGET_CITATION_MIGRATION_VERSION,
} from '../../main/publishing/records/citation-matcher'

export const BRAND_ID = '5f0c6a52-7b1e-4c39-9d44-2a8e61b7c3d0'
export const LAST_DAY = Date.parse('2025-12-31T12:00:00.000Z')
const PLATFORMS = ['deepseek', 'wenxin', 'qwen', 'doubao', 'kimi', 'yuanbao']

interface Amounts {
  answers: number
  /** The answers are spread evenly over these days, the last of which is `lastDay`. */
  days: number
  /**
   * In milliseconds since the epoch.
   */
  lastDay?: number
  /** The number of competitors. Every answer mentions each of them. */
  competitors: number
  /**
   * References per answer, whereas `channels` is the total that they are drawn from.
   */
  references: number
  channels?: number
}

/** Returns the SQL statements that `work` runs, with their parameters filled in. */
type StatementsOf = (work: () => unknown) => string[]

/** Creates a database file with analysed answers for one brand, and deletes it after use. */
export async function withAnswers(
  { answers, days, competitors, references, channels = 200, lastDay = LAST_DAY }: Amounts,
  use: (db: Database.Database, file: string, statementsOf: StatementsOf) => unknown,
) {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const file = join(folder, 'velmora.db')
  // Set only while `statementsOf` records. Otherwise the optional call below skips the repair too,
  // so tracing costs the benchmarks little.
  let statements: string[] | undefined
  const db = new Database(file, { verbose: sql => statements?.push(repairTruncation(String(sql))) })
  try {
    configure(db)
    // The folder is resolved from the working directory, so benchmarks must start at the project's
    // root.
    migrate(db, {
      folder: join(process.cwd(), 'main/db/migrations'),
      log: { info() {}, warn() {}, error() {} },
      onFailure: (name, error) => {
        throw new Error(`${name}: ${error}`)
      },
    })
    db.transaction(() => fill(db, { answers, days, competitors, references, channels, lastDay }))()
    // Moves the write-ahead log into the main file and empties it, so that the file's size covers
    // all the data.
    db.pragma('wal_checkpoint(TRUNCATE)')
    await use(db, file, work => {
      // The work has to be synchronous: statements that run after it returns are not recorded.
      statements = []
      work()
      const run = statements
      statements = undefined
      return run
    })
  } finally {
    // Must precede the deletion of the folder. It does nothing if the benchmark has already closed
    // the database.
    db.close()
    rmSync(folder, { recursive: true })
  }
}

/** SQLite truncates long texts in its trace. This restores the brand's id and ends a list at its last whole element. */
function repairTruncation(sql: string) {
  for (const text of [BRAND_ID, JSON.stringify([BRAND_ID])])
    sql = sql.replaceAll(`'${text.slice(0, 32)}'/*+${text.length - 32} bytes*/`, `'${text}'`)
  return sql.replace(
    /'\[([^']*)'\/\*\+\d+ bytes\*\//g,
    (_, list: string) => `'[${list.match(/"[^"]*"(?=,)/g) ?? ''}]'`,
  )
}

function fill(db: Database.Database, amounts: Required<Amounts>) {
  const insert = (table: string, row: Record<string, unknown>) => {
    const names = Object.keys(row)
    // The statement is prepared once per table from the first row's keys, so later rows of that
    // table must have the same keys.
    const statement = (statements[table] ??= db.prepare(
      `INSERT INTO ${table} (${names}, created_at, updated_at) VALUES (${names.map(name => `@${name}`)}, @time, @time)`,
    ))
    statement.run({ ...row, time })
  }
  const statements: Record<string, Database.Statement> = {}
  // Stamps every row that `insert` writes. It moves on with each answer, so an answer's products,
  // keywords and references share its time.
  let time = new Date(LAST_DAY).toISOString()

  // A user's database went through these one-time repairs at its first start, while it was still empty.
  const settings = new AppSettingsRepo(() => db)
  settings.set(HISTORICAL_MENTION_REPAIR_SETTING_KEY, String(TARGET_REPAIR_VERSION))
  settings.set(CITATION_MATCHES_MIGRATION_SETTING_KEY, String(TARGET_CITATION_MIGRATION_VERSION))

  insert('brands', { id: BRAND_ID, name: '净泉' })
  for (let c = 0; c < amounts.competitors; c++)
    insert('brand_competitors', { id: `competitor-${c}`, brand_id: BRAND_ID, name: `竞品${c}` })
  for (let c = 0; c < amounts.channels; c++)
    insert('geo_content_channels', { id: `channel-${c}`, domain: `site${c}.com`, name: `站点${c}` })

  const content = '家用净水器的选购要看滤芯寿命、出水速度和售后服务。'.repeat(40)
  for (let a = 0; a < amounts.answers; a++) {
    const id = crypto.randomUUID()
    // Rounding down spreads the answers in order: with 33,000 answers over 365 days, answer 100
    // falls on day 1.
    const day = Math.floor((a * amounts.days) / amounts.answers)
    // The last day gets no offset, and day 0 lies `days - 1` days earlier. The added 0 to 9999 ms
    // keep neighbouring answers apart without moving them far from the hour of `lastDay`.
    time = new Date(amounts.lastDay - (amounts.days - 1 - day) * MS_PER_DAY + (a % 10_000)).toISOString()
    insert('search_results', {
      id,
      brand_id: BRAND_ID,
      question: '家用净水器哪个牌子好？',
      platform_code: PLATFORMS[a % PLATFORMS.length],
      result_content: content,
      result_summary: content.slice(0, 200),
      hit_keywords: '["净水器"]',
      hit_alias: '[]',
      question_type: Math.floor(a / PLATFORMS.length) % 3,
      completed_at: time,
    })
    // Every fourth answer does not mention the brand.
    const ranked = Array.from({ length: amounts.competitors }, (_, c) => `competitor-${c}`)
    if (a % 4) ranked.unshift(BRAND_ID)
    // Ranks rotate with the answer. With ten competitors, answer 3 puts the brand at rank 4 and
    // the entry at index 8 at rank 1. If the brand is missing, one rank stays vacant.
    ranked.forEach((product_id, i) => {
      insert('search_result_prods', {
        id: crypto.randomUUID(),
        search_result_id: id,
        product_id,
        competitor_brand_id: product_id === BRAND_ID ? null : product_id,
        product_name: product_id,
        rank: ((a + i) % (amounts.competitors + 1)) + 1,
        sentiment: (a + i) % 3,
      })
    })
    // Answers that mention the brand get one keyword of each type, drawn from 300 words: answer
    // 151 gets numbers 151 and 2.
    if (a % 4)
      for (const sentiment_type of [1, 2])
        insert('search_result_keywords', {
          id: crypto.randomUUID(),
          search_result_id: id,
          sentiment_type,
          product_id: BRAND_ID,
          keyword: `词${(a * sentiment_type) % 300}`,
        })
    for (let r = 0; r < amounts.references; r++) {
      // The square makes some channels recur within an answer. With 200 channels, references 5 and
      // 15 of answer 1 both fall on channel 32, but their paths, 6 and 16, differ.
      const channel = (a * 7 + r * r) % amounts.channels
      insert('search_result_refs', {
        id: crypto.randomUUID(),
        search_result_id: id,
        ref_url: `https://site${channel}.com/${(a + r) % 2000}`,
        url_hash: `${channel}-${(a + r) % 2000}`.padEnd(64, '0'),
        ref_title: '家用净水器选购指南',
        ref_summary: '滤芯、流速与售后',
        content_channel_id: `channel-${channel}`,
      })
    }
  }
}
