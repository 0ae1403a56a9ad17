import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { PublishRecordLists } from '../main/db/publish-record-lists'
import { ArticleCitationMatcher } from '../main/publishing/records/citation-matcher'
import { BRAND_ID, LAST_DAY, withAnswers } from './support/answers'
import { fastest } from './support/figures'
import { report } from './support/report'
import { millisecondsInShell } from './support/shell'
import { timeWithStall } from './support/stalls'

const AMOUNTS = { answers: 5000, days: 30, competitors: 0, references: 20 }

/** Puts records and 100,000 references on ten sites. The references cite `articles` pages, of which the first are the records'. */
function addRecords(db: Database, records: number, articles: number) {
  db.function('url', (n: number) => `https://site${n % 10}.cn/article/${10_000_000 + n}`)
  db.function('title', (n: number) => `第${n}篇净水器的长期使用感受 - 站点${n % 10}`)
  db.function('uuid', () => randomUUID())
  db.exec(`
    UPDATE search_result_refs SET ref_url = url(rowid % ${articles}), ref_title = title(rowid % ${articles});
    WITH RECURSIVE numbers (n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM numbers LIMIT ${records})
    INSERT INTO geo_article_publishes (id, brand_id, publish_url, title, created_at, updated_at)
    SELECT uuid(), '${BRAND_ID}', url(n), title(n), '2020-01-01', '2020-01-01' FROM numbers
  `)
  db.pragma('wal_checkpoint(TRUNCATE)')
}

export default async function publishRecords() {
  await withAnswers(AMOUNTS, async db => {
    addRecords(db, 1000, 20_000)
    const matcher = new ArticleCitationMatcher(db)
    report(
      'migration of 100,000 references and 1,000 records',
      await timeWithStall(() => matcher.migrateAll()),
    )

    const answerId = db
      .prepare<[], string>('SELECT search_result_id FROM search_result_refs WHERE rowid = 1')
      .pluck()
      .get()!
    const linking = fastest(() => matcher.linkNewSearchResultRefs(answerId))
    report('linking an answer with 20 references to 1,000 records', `${linking.toFixed(1)} ms`)
    const recordId = db.prepare<[], string>('SELECT id FROM geo_article_publishes').pluck().get()!
    const backfill = fastest(() => matcher.linkBackfillPublish(recordId))
    report('linking a record to the 10,000 references of its site', `${backfill.toFixed(0)} ms`)
  })

  await withAnswers(AMOUNTS, async (db, file, statementsOf) => {
    addRecords(db, 5000, 5000)
    await new ArticleCitationMatcher(db).migrateAll()
    const period = { startTime: LAST_DAY / 1000 - 30 * 86_400, endTime: LAST_DAY / 1000 }
    const list = () =>
      new PublishRecordLists(db).listByBrand({ brandId: BRAND_ID, page: 1, pageSize: 10, ...period })
    const shell = millisecondsInShell(file, `${statementsOf(list).join(';\n')};`)
    report(
      'a page over 5,000 records and 100,000 matches',
      `${fastest(list).toFixed(0)} ms, in the shell ${shell.toFixed(0)} ms`,
    )
  })
}
