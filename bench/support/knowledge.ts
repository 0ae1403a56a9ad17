import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { log } from '../../main/base/log'
import { configure } from '../../main/db/app-database'
import { migrateFully } from '../../main/db/testing'
import { openTestKnowledge, type TestKnowledge } from '../../main/knowledge/testing'

const words = Array.from({ length: 3000 }, (_, i) =>
  String.fromCharCode(0x4e00 + ((i * 37) % 2500), 0x4e00 + ((i * 101) % 2999)),
)

/** Returns sentences of made-up Chinese words, some of which are far more common than others. */
export function chineseText(length: number) {
  let text = ''
  for (let i = 1; text.length < length; i++)
    text += words[Math.floor(Math.random() ** 3 * words.length)] + (i % 40 ? (i % 10 ? '' : '。') : '。\n')
  return text
}

/** Runs the work on a knowledge base whose database is a file, set up as in the application. */
export async function withKnowledge(work: (base: TestKnowledge) => Promise<void>) {
  log.transports.console.level = log.transports.file.level = false
  const folder = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const db = new Database(join(folder, 'bench.db'))
  configure(db)
  migrateFully(db, 'main/db/migrations')
  const base = openTestKnowledge({ db, programDir: join(process.cwd(), 'out/main') })
  try {
    await work(base)
  } finally {
    await base.close()
    rmSync(folder, { recursive: true })
  }
}
