// A test process that writes until it is killed and reports every stored record to its parent.
import { writeSync } from 'node:fs'
import { AppDatabase } from './app-database'
import { BrandRepo } from './brand-repo'
import { CronTaskRepo } from './cron-task-repo'
import { GeoQuestionsRepo } from './geo-questions-repo'
import { silentLog } from './testing'

const [userDataDir, scriptDir] = process.argv.slice(2)
const database = new AppDatabase({ userDataDir: () => userDataDir, scriptDir, track() {}, log: silentLog })
await database.initialize()
const db = database.getInstance()

for (;;) {
  const { id } = new BrandRepo(db).create({ name: `品牌 ${process.hrtime.bigint()}` })
  writeSync(3, `brand ${id}\n`)
  const items = Array.from({ length: 20 }, (_, n) => ({ question_content: `问题 ${n}` }))
  new GeoQuestionsRepo(db).syncQuestions(id, items)
  writeSync(3, `questions ${id}\n`)
  new CronTaskRepo(db).seedDefaults(id)
  writeSync(3, `tasks ${id}\n`)
  if (Math.random() < 0.02) db.pragma('wal_checkpoint(TRUNCATE)')
}
