import type { Database } from 'better-sqlite3'
import { beforeEach, describe, expect, test } from 'vitest'
import { archivedBrandName } from '../../common/archived-brand-name'
import type { PlacementStatus } from '../../common/publish-records'
import { HAS_EARLIER_RESULT } from './analysis-job-repo'
import { BrandRepo, resolveBrandNameFromRepo } from './brand-repo'
import { CompetitorRepo } from './competitor-repo'
import { CronTaskRepo } from './cron-task-repo'
import { GeoArticlePublishMatchesRepo } from './geo-article-publish-matches-repo'
import { GeoArticlePublishesRepo } from './geo-article-publishes-repo'
import { GeoOpportunitiesRepo } from './geo-opportunities-repo'
import { GeoQuestionsRepo } from './geo-questions-repo'
import { PlatformRepo } from './platform-repo'
import { ProductRepo } from './product-repo'
import { SearchResultRefRepo } from './search-result-ref-repo'
import { SearchResultRepo } from './search-result-repo'
import { insertBrand, openTestDatabase } from './testing'

let db: Database
beforeEach(() => {
  db = openTestDatabase()
  insertBrand(db, 'b', 'Brand')
  insertBrand(db, 'other')
  return () => db.close()
})

const all = (sql: string) => db.prepare(sql).pluck().all()
const count = (table: string) => db.prepare(`SELECT count(*) FROM ${table}`).pluck().get()
/** Sets a time later than all existing rows but still in the past, so that an update visibly changes it. */
const backdate = (table: string) => db.exec(`UPDATE ${table} SET updated_at = '2001-01-01T00:00:00.000Z'`)

describe('brands', () => {
  test('start empty and change field by field', () => {
    const brands = new BrandRepo(db)
    const brand = brands.create({ name: '新品牌', aliases: ['别名'], country: undefined }, { id: 'claimed' })
    expect(brand).toMatchObject({
      id: 'claimed',
      status: 'active',
      workflow_status: 'init',
      country: null,
      aliases: ['别名'],
      is_favorite: false,
      platforms_initialized: false,
      website_urls: [],
      keywords: [],
      enabled_platforms: [],
    })
    backdate('brands')
    const archived = brands.update('claimed', { status: 'archived', name: undefined })
    expect(archived).toEqual({ ...brand, status: 'archived', updated_at: expect.stringMatching(/^(?!2001)/) })
    expect(brands.update('claimed', { platforms_initialized: true }).platforms_initialized).toBe(true)
    expect(brands.list().map(({ id }) => id)).toEqual(['claimed', 'other', 'b'])
  })

  test('need a name that no active brand has', () => {
    const brands = new BrandRepo(db)
    const isTaken = expect.objectContaining({ code: 'constraint', message: '品牌名称已存在' })
    expect(() => brands.create({ name: 'bRAND' })).toThrow(isTaken)
    const { id } = brands.create({ name: 'Brand ' })
    expect(() => brands.update(id, { name: 'bRAND' })).toThrow(isTaken)
    expect(brands.update(id, { name: 'brand ' }).name).toBe('brand ')
    brands.update('b', { status: 'archived' })
    expect(() => brands.create({ name: 'brand' })).toThrow('UNIQUE')
    brands.update('b', { name: archivedBrandName('Brand') })
    brands.create({ name: 'brand' })
  })

  test('are archived under a name that fits', () => {
    expect(archivedBrandName('短', 1700000000000)).toBe('短-archived-1700000000000')
    const long = archivedBrandName(`${'长'.repeat(176)}😀${'长'.repeat(22)}`, 1700000000000)
    expect(long).toBe(`${'长'.repeat(176)}-archived-1700000000000`)
  })

  test('are deleted together with their full-text index entries', () => {
    const addChunk = (item: string, brandId: string, text: string) => {
      db.prepare(
        "INSERT INTO knowledge_items (id, brand_id, item_type, title, file_path) VALUES (?, ?, 'text', '', '')",
      ).run(item, brandId)
      const { lastInsertRowid } = db
        .prepare(
          'INSERT INTO knowledge_chunks (knowledge_item_id, chunk_index, chunk_content) VALUES (?, 0, ?)',
        )
        .run(item, text)
      db.prepare(
        'INSERT INTO knowledge_chunks_fts (rowid, knowledge_item_id, chunk_index, chunk_content) VALUES (?, ?, 0, ?)',
      ).run(lastInsertRowid, item, text)
    }
    const search = (words: string) =>
      db
        .prepare('SELECT chunk_content FROM knowledge_chunks_fts WHERE knowledge_chunks_fts MATCH ?')
        .pluck()
        .all(words)
    addChunk('kept', 'other', '另一个品牌的文字')
    addChunk('gone', 'b', '秘密配方在这里')
    new BrandRepo(db).delete('b')
    addChunk('later', 'other', '完全不同的内容') // reuses the row id of the deleted chunk
    expect(search('秘密配')).toEqual([])
    expect(search('不同的')).toEqual(['完全不同的内容'])
    expect(() => new BrandRepo(db).delete('b')).toThrow('not found')
  })

  test('fall back to their id when they have no name', () => {
    const brands = new BrandRepo(db)
    db.exec("UPDATE brands SET name = '' WHERE id = 'other'")
    const names = ['b', 'other', 'missing'].map(id => resolveBrandNameFromRepo(brands, id))
    expect([...names, resolveBrandNameFromRepo(null, 'b')]).toEqual(['Brand', 'other', 'missing', 'b'])
  })
})

describe('products', () => {
  test('are listed in creation order, and only editable fields change', () => {
    const products = new ProductRepo(db)
    const [first, second] = ['1', '2'].map(name => products.create({ brand_id: 'b', name, description: 'd' }))
    expect(first).toMatchObject({ source: 'agent', features: [], industry: null })
    expect(products.listByBrandId('b')).toEqual([first, second])
    expect(() => products.create({ brand_id: '' })).toThrow('brand_id is required')

    backdate('brand_products')
    const kept = products.update(first.id, { brand_id: 'other' } as object)
    expect(kept).toEqual({ ...first, updated_at: '2001-01-01T00:00:00.000Z' })
    expect(products.update(first.id, { description: null, features: ['轻'] })).toMatchObject({
      description: null,
      features: ['轻'],
      name: '1',
      updated_at: expect.stringMatching(/^(?!2001)/),
    })
  })

  test('keep their answers when deleted, but not their pending first analyses', () => {
    const products = new ProductRepo(db)
    const { id } = products.create({ brand_id: 'b', name: 'p' })
    new GeoQuestionsRepo(db).syncQuestions('b', [{ question_content: 'q', product_id: id }])
    for (const status of ['pending', 'completed', 'processing', 'none']) {
      db.prepare(
        "INSERT INTO search_results (id, brand_id, product_id, platform_code, completed_at, created_at, updated_at) VALUES (?, 'b', ?, 'kimi', '', '', '')",
      ).run(status, id)
      if (status !== 'none')
        db.prepare(
          "INSERT INTO search_result_analysis_jobs (id, search_result_id, brand_id, status) VALUES (?, ?, 'b', ?)",
        ).run(status, status, status)
    }
    db.prepare("UPDATE search_result_analysis_jobs SET last_error = ? WHERE id = 'processing'").run(
      HAS_EARLIER_RESULT,
    )
    expect(() => products.delete('missing')).toThrow('brand_products with id "missing" not found')
    products.delete(id)
    expect(all('SELECT status FROM search_result_analysis_jobs')).toEqual(['completed', 'processing'])
    expect(all('SELECT product_id FROM search_results')).toEqual([null, null, null, null])
    expect(count('geo_questions')).toBe(0)
  })
})

test('competitors list the newest first and stay with their brand', () => {
  const competitors = new CompetitorRepo(db)
  const [first, second] = ['1', '2'].map(name =>
    competitors.create({ brand_id: 'b', name, strengths: ['快'] }),
  )
  expect(competitors.listByBrandId('b')).toEqual([second, first])
  const changed = competitors.update(first.id, { weaknesses: ['贵'], brand_id: 'other' } as object)
  expect(changed).toMatchObject({
    brand_id: 'b',
    name: '1',
    strengths: ['快'],
    weaknesses: ['贵'],
    aliases: [],
  })
})

describe('questions', () => {
  test('are added and changed, never removed', () => {
    const questions = new GeoQuestionsRepo(db)
    questions.syncQuestions(
      'b',
      ['一', '二', '三'].map(question_content => ({ question_content })),
    )
    questions.syncQuestions('other', [{ question_content: '一' }])
    const [third, second, first] = questions.listByBrandId('b')
    const [foreign] = questions.listByBrandId('other')

    questions.syncQuestions('b', [
      { id: first.id, question_content: '二', question_type: 2 },
      { id: second.id, question_content: '一' },
      { id: foreign.id, question_content: '四', created_at: '2001-01-01T00:00:00.000Z' },
    ])
    expect(questions.get(first.id)).toMatchObject({
      question_content: '二',
      question_type: 2,
      created_at: first.created_at,
    })
    expect(questions.get(third.id)).toEqual(third)
    expect(questions.get(foreign.id)).toEqual(foreign)
    expect(questions.listByBrandId('b').map(question => question.question_content)).toEqual([
      '三',
      '一',
      '二',
      '四',
    ])

    const before = questions.listByBrandId('b')
    const twice = [{ id: third.id, question_content: '五' }, { question_content: '五' }]
    expect(() => questions.syncQuestions('b', twice)).toThrow('UNIQUE')
    questions.syncQuestions('b', [])
    expect(questions.listByBrandId('b')).toEqual(before)
  })

  test('are grouped by product, the latest first', () => {
    const products = new ProductRepo(db)
    const [old, recent] = ['1', '2'].map(name => products.create({ brand_id: 'b', name }).id)
    const questions = new GeoQuestionsRepo(db)
    questions.syncQuestions('b', [
      ...[old, recent, null, old, recent].map((product_id, i) => ({ question_content: `${i}`, product_id })),
    ])
    const { brandQuestions, productQuestions } = questions.listByBrandIdGrouped('b')
    const texts = (list: typeof brandQuestions) => list.map(question => question.question_content)
    expect(texts(brandQuestions)).toEqual(['2'])
    expect(productQuestions.map(group => [group.productId, texts(group.questions)])).toEqual([
      [recent, ['4', '1']],
      [old, ['3', '0']],
    ])
  })
})

test('opportunities keep their metadata and are dismissed by id alone', () => {
  const opportunities = new GeoOpportunitiesRepo(db)
  expect(() => opportunities.create({ brand_id: '' })).toThrow('brand_id is required')
  const made = opportunities.create({ brand_id: 'b', title: 't', metadata: { priority: 'P1', chat_id: 'c' } })
  expect(made).toMatchObject({
    type: 'opportunity',
    severity: 'medium',
    status: 'new',
    priority: 'P1',
    scene: null,
    metadata: { priority: 'P1', chat_id: 'c' },
  })
  backdate('geo_opportunities')
  expect(opportunities.update(made.id, { priority: 'P2', title: undefined } as object)).toEqual({
    ...made,
    updated_at: '2001-01-01T00:00:00.000Z',
  })
  expect(opportunities.update(made.id, { chat_id: 'c', metadata: {} })).toMatchObject({
    title: 't',
    priority: null,
  })
  expect(opportunities.abandon('b', 'missing')).toEqual({
    id: 'missing',
    status: 'dismissed',
    cancelled_todo_ids: [],
  })
  opportunities.abandon('other', made.id)
  expect(opportunities.listAll('dismissed').map(({ id }) => id)).toEqual([made.id])
  expect(opportunities.listAll('new')).toEqual([])
})

describe('scheduled tasks', () => {
  test('are seeded once for each brand, two of four active', () => {
    const tasks = new CronTaskRepo(db)
    tasks.create({ brandId: 'b', name: '自己的', task_type: 'prompt', cron_expression: '0 9 * * *' })
    const seeded = tasks.seedDefaults('b')
    expect(seeded.map(({ name, status }) => [name, status])).toEqual([
      ['AI 平台问答跟踪', 'active'],
      ['每周品牌诊断', 'active'],
      ['每日舆情监测', 'paused'],
      ['每周舆情报告', 'paused'],
    ])
    expect(tasks.listByBrandId('b').slice(1)).toEqual(seeded)
    for (const { id } of seeded.slice(1)) tasks.delete(id)
    tasks.update(seeded[0].id, { status: 'deleted' })
    expect(tasks.seedDefaults('b')).toEqual([])
    expect(() => tasks.seedDefaults('missing')).toThrow('FOREIGN KEY')
    expect(count('cron_tasks')).toBe(2)
  })

  test('start active with a 30-minute timeout and keep their brand', () => {
    const tasks = new CronTaskRepo(db)
    const task = tasks.create({ brandId: 'b', name: 't', task_type: 'prompt', cron_expression: '0 9 * * *' })
    expect(task).toMatchObject({
      timeout_minutes: 30,
      is_default: false,
      status: 'active',
      last_run_at: null,
    })
    const foreign = { brand_id: 'other', created_at: 'x', name: 'n' } as object
    expect(tasks.update(task.id, foreign)).toMatchObject({
      brand_id: 'b',
      created_at: task.created_at,
      name: 'n',
    })
  })
})

test('known platforms take only their mode and active flag from the manifest', () => {
  const platforms = new PlatformRepo(db)
  const kimi = platforms.findByCode('kimi')!
  platforms.upsertManifestPlatforms([
    { code: 'kimi', name: 'renamed', site_url: 'x', execution_mode: 'server_api', is_active: 0 },
    { code: 'new', execution_mode: 'browser', is_active: true },
  ])
  expect(platforms.findByCode('kimi')).toEqual({
    ...kimi,
    execution_mode: 'server_api',
    is_active: 0,
    updated_at: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/),
  })
  expect(platforms.findByCode('new')).toMatchObject({ name: 'new', site_url: null, is_active: 1 })
  expect(platforms.listTrackable().map(({ code, isAvailable }) => `${code} ${isAvailable}`)).toEqual([
    ...[
      'deepseek false',
      'doubao true',
      'kimi false',
      'new true',
      'qwen true',
      'wenxin false',
      'yuanbao true',
    ],
  ])
  const incomplete = [{ code: 'a', execution_mode: 'browser' }, { code: 'b' }] as never[]
  expect(() => platforms.upsertManifestPlatforms(incomplete)).toThrow('NOT NULL')
  expect(platforms.findByCode('a')).toBeNull()
})

describe('publish records', () => {
  test('start complete, and a bought placement keeps its final result', () => {
    const publishes = new GeoArticlePublishesRepo(db)
    const order = { publisher: 'p', media_name: '晚报', resource_kind: 'news', order_id: 'o', order_no: 'n' }
    const [bought] = publishes.createBatchToumeiInitial([{ brand_id: 'b', ...order, title: '题' }])
    const filled = (row: object) => Object.entries(row).filter(([, value]) => value !== null)
    const time = bought.created_at
    const common = { brand_id: 'b', type: 'published', check_count: 0, created_at: time, updated_at: time }
    const placement = { ...order, title: '题', source: 'toumei', status: 'pending', publish_date: time }
    expect(Object.fromEntries(filled(bought))).toEqual({ id: bought.id, ...common, ...placement })
    const [manual, direct] = [undefined, 'doc'].map(doc_id => publishes.create({ brand_id: 'b', doc_id }))
    expect([manual, direct]).toMatchObject([
      { source: 'manual', status: 'published', created_at: manual.updated_at },
      { source: 'direct', status: 'published', doc_id: 'doc' },
    ])

    const result = { item_no: 'i', last_checked_at: '2026-01-01T00:00:00.000Z' }
    const report = (status: PlacementStatus) =>
      publishes.updateToumeiItemResult(bought.id, { ...result, status })
    expect(report('processing')).toMatchObject({ status: 'processing', check_count: 1, ...result })
    expect(report('published')).toMatchObject({ status: 'published', check_count: 2 })
    expect(report('processing')).toMatchObject({ status: 'published', check_count: 2 })
  })

  test('are linked once with each reference that cites them', () => {
    const publish = new GeoArticlePublishesRepo(db).create({ brand_id: 'b' }).id
    const answer = new SearchResultRepo(db).create({ brand_id: 'b' }).id
    const references = new SearchResultRefRepo(db)
    const [first, second] = [1, 2].map(() => references.create({ search_result_id: answer }).id)
    const links = new GeoArticlePublishMatchesRepo(db)
    const link = (reference: string, matched_at?: string) => ({
      ...{ brand_id: 'b', article_publish_id: publish, search_result_ref_id: reference },
      ...{ match_type: 'canonical_url' as const, confidence: 1, matched_at },
    })
    const stored = links.createBatch([link(first, '2026-01-01'), link(first), link('deleted'), link(second)])
    expect(stored).toEqual([
      { id: expect.any(String), ...link(first, '2026-01-01') },
      { id: expect.any(String), ...link(second, expect.any(String)) },
    ])
    const newestFirst = stored.toReversed()
    expect(links.listByBrandId('b')).toEqual(newestFirst)
    expect(links.listByPublishId(publish)).toEqual(newestFirst)
    expect(links.listByRefId(first)).toEqual([stored[0]])
    expect([links.countByPublishId(publish), links.countByPublishId('other')]).toEqual([2, 0])
    links.deleteByRefId(first)
    links.deleteByPublishId('other')
    expect(links.listByBrandId('b')).toEqual([stored[1]])
    links.deleteByPublishId(publish)
    expect(links.listByBrandId('b')).toEqual([])
  })
})
