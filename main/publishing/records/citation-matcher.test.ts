import { setImmediate as nextTurn } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { describe, expect, test } from 'vitest'
import { GeoArticlePublishMatchesRepo } from '../../db/geo-article-publish-matches-repo'
import { insertBrand } from '../../db/testing'
import { ArticleCitationMatcher, CITATION_MATCHES_MIGRATION_SETTING_KEY } from './citation-matcher'
import { brandId, daysAgo, openTestRecords, storeAnswer, storedMatches, TITLE } from './testing'

const ARTICLE = 'https://www.a.cn/article/12345678'

test.each([
  [
    'another scheme, host prefix and tracking',
    'http://m.a.cn/article/12345678/?utm_source=x#top',
    '',
    'canonical_url 1',
  ],
  ['the article id in the query', 'https://a.cn/view?id=12345678', '', 'canonical_id 1'],
  ['the title beside a site name', 'https://a.cn/other', `知乎 - ${TITLE}`, 'domain_title 1'],
  ['a title that is cut off', 'https://a.cn/other', `${TITLE.slice(0, 11)}...`, 'domain_title 0.95'],
  ['a title that only starts alike', 'https://a.cn/other', `${TITLE.slice(0, 9)}三个误区`, undefined],
  ['the same id and title on another site', 'https://b.cn/article/12345678', TITLE, undefined],
])('a new reference with %s', (_, url, title, expected) => {
  const { db, matcher, addRecord, changed } = openTestRecords()
  const { id } = addRecord({ publish_url: ARTICLE, title: TITLE })
  const answerId = storeAnswer(db, [[url, title]])
  expect(matcher.linkNewSearchResultRefs(answerId)).toBe(expected ? 1 : 0)
  expect(matcher.linkNewSearchResultRefs(answerId)).toBe(0)
  expect(changed).toEqual(expected ? [{ brandId }] : [])
  const [match] = new GeoArticlePublishMatchesRepo(db).listByPublishId(id)
  expect(match && `${match.match_type} ${match.confidence}`).toBe(expected)
})

test('a new answer is not linked to refused records, later publications or other brands', () => {
  const { db, matcher, addRecord } = openTestRecords()
  for (const fields of [
    { status: 'failed' },
    { status: 'rejected' },
    { publish_date: daysAgo(-1) },
    { brand_id: insertBrand(db, 'other') },
    { status: 'pending_review', type: 'draft' },
  ] as const)
    addRecord({ publish_url: ARTICLE, ...fields })
  expect(matcher.linkNewSearchResultRefs(storeAnswer(db, [[ARTICLE]]))).toBe(1)
})

test.each([
  ['manual', 3],
  ['toumei', 2],
  ['direct', 1],
] as const)('the backfill of a %s record has its own window', (source, count) => {
  const { db, matcher, addRecord } = openTestRecords()
  for (const created_at of ['05-01T23:59', '05-02T00:00', '06-01T13:00', '06-03T00:00'])
    storeAnswer(db, [[ARTICLE]], { created_at: `2025-${created_at}:00.000Z` })
  storeAnswer(db, [[ARTICLE]], { brand_id: insertBrand(db, 'other') })
  const times = { created_at: '2025-06-01T12:00:00.000Z', publish_date: '2025-06-02T00:00:00.000Z' }
  expect(matcher.linkBackfillPublish(addRecord({ source, publish_url: ARTICLE, ...times }).id)).toBe(count)
})

describe('the migration', () => {
  /** Stores three records and 60 answers without features, as an old version left them. */
  function openOldData() {
    const records = openTestRecords()
    const [first] = [0, 1, 2].map(i => records.addRecord({ publish_url: `https://a.cn/${i}` }))
    const answers = Array.from({ length: 60 }, (_, i) => storeAnswer(records.db, [[`http://a.cn/${i}`]]))
    records.db.exec('UPDATE search_result_refs SET canonical_url_hash = NULL, root_domain = NULL')
    return { ...records, first, answers }
  }

  test('ends with the same matches from wherever it was interrupted', async () => {
    const { db, matcher } = openOldData()
    const migration = matcher.migrateAll({ batchSize: 25 })
    expect(await matcher.migrateAll()).toEqual({ migratedBrandsCount: 0, matchedPairsCount: 0 })
    const interrupted: Buffer[] = []
    for (; matcher.shouldMigrate(); await nextTurn()) interrupted.push(db.serialize())
    expect(await migration).toEqual({ migratedBrandsCount: 1, matchedPairsCount: 3 })
    expect(db.prepare('SELECT DISTINCT root_domain FROM search_result_refs').pluck().all()).toEqual(['a.cn'])

    expect(interrupted.length).toBeGreaterThan(5)
    for (const state of interrupted) {
      const copy = new Database(state)
      await new ArticleCitationMatcher(copy).migrateAll()
      expect(storedMatches(copy)).toEqual(storedMatches(db))
    }
  })

  test('keeps what changed while it worked through the brand', async () => {
    const { db, matcher, service, first, answers } = openOldData()
    const rebuild = matcher.rebuildAllMatchesForBrand(brandId)
    service.delete(first.id)
    db.prepare('DELETE FROM search_results WHERE id = ?').run(answers[1])
    matcher.linkNewSearchResultRefs(storeAnswer(db, [['https://www.a.cn/2']]))
    await service.create({ brandId, publishUrl: 'https://a.cn/7', title: '' })
    await rebuild
    expect(storedMatches(db)).toEqual([
      'https://a.cn/2 ← http://a.cn/2',
      'https://a.cn/2 ← https://www.a.cn/2',
      'https://a.cn/7 ← http://a.cn/7',
    ])
  })

  test.each([
    ['', true],
    ['1', true],
    ['x', true],
    ['2', false],
    ['10', false],
  ])('is due at the stored version "%s": %s', (version, isDue) => {
    const { db, matcher } = openTestRecords()
    db.prepare('INSERT INTO app_settings (key, value) VALUES (?, ?)').run(
      CITATION_MATCHES_MIGRATION_SETTING_KEY,
      version,
    )
    expect(matcher.shouldMigrate()).toBe(isDue)
  })
})
