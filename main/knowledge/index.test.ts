import { createHash } from 'node:crypto'
import * as fs from 'node:fs'
import * as fsPromises from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { replaceFile } from '../../common/files'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import { splitIntoChunks } from './chunks'
import { FILE_LOCK_TIMEOUT_MS, FileLocks } from './file-locks'
import { BRAND, inKnowledge, OTHER_BRAND, openTestKnowledge, type TestKnowledge } from './testing'

vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })

let base: TestKnowledge
beforeEach(() => void (base = openTestKnowledge()))
afterEach(() => {
  vi.useRealTimers()
  return base.close()
})

const count = (table: string) => base.db.prepare(`SELECT count(*) FROM ${table}`).pluck().get()

test.each([
  ['', []],
  ['a'.repeat(2500), [2000, 500]],
  [`${'a'.repeat(2000)}\n`, [2001]],
  [`${'a'.repeat(1000)}。${'a'.repeat(1500)}`, [2000, 501]],
  [`${'a'.repeat(1001)}。${'a'.repeat(1500)}`, [1002, 1500]],
  [`${'a'.repeat(1999)}😀`, [1999, 2]],
])('chunk lengths of text %#', (text, lengths) => {
  expect(splitIntoChunks(text).map(chunk => chunk.length)).toEqual(lengths)
})

test('operations on one file take turns, go on after a failure, and give up after the timeout', async () => {
  vi.useFakeTimers()
  const locks = new FileLocks()
  const order: string[] = []
  let fail = (_: Error) => {}
  const first = locks
    .withFileLock('a', () => new Promise((_, reject) => (fail = reject)))
    .catch(() => 'failed')
  const late = locks.withFileLock('a', () => order.push('late')).catch(error => error.code)
  await locks.withFileLock('b', () => order.push('other file'))
  await vi.advanceTimersByTimeAsync(FILE_LOCK_TIMEOUT_MS)
  const third = locks.withFileLock('a', () => order.push('third'))
  await vi.advanceTimersByTimeAsync(1)
  expect([await late, order]).toEqual(['timeout', ['other file']])
  fail(new Error())
  await Promise.all([first, third])
  expect(order).toEqual(['other file', 'third'])
})

describe('checking a brand', () => {
  test('takes in new, changed and deleted files, and reads no file twice', async () => {
    for (const name of ['changed', 'gone', 'touched']) await base.create(`${name}.md`, `${name} 原文`)
    base.write('changed.md', '改写之后')
    base.write('new.md', '改写之后')
    base.write('.cache/hidden.md', '改写之后')
    for (const name of ['docs/.tmp-old', '.tmp-new']) base.write(name, '')
    fs.utimesSync(base.pathOf('docs/.tmp-old'), 1, 1)
    fs.rmSync(base.pathOf('gone.md'))
    fs.utimesSync(base.pathOf('touched.md'), 1, 1)

    const report = { driftedCount: 2, repairedCount: 2, totalItems: 4, healthy: 4, broken: 0 }
    expect((await base.ask('verifyStartup')).data).toEqual({ brandId: BRAND, ...report })
    expect([base.indexed('改写之后'), base.indexed('gone')]).toEqual([['changed.md', 'new.md'], []])
    // Only what a crash has left is removed, not the temporary file of a write in progress.
    expect([fs.readdirSync(base.pathOf('docs')), base.read('.tmp-new')]).toEqual([[], ''])
    vi.mocked(fs.readFileSync).mockClear()
    await base.ask('verifyStartup')
    expect(fs.readFileSync).not.toHaveBeenCalled()
  })

  test('finishes a write that was cut off between the commit and the rename', async () => {
    await base.create('a.md', '旧的文字')
    // Neither the rename nor the clean-up happens, as in a killed process.
    vi.mocked(fs.renameSync).mockImplementationOnce(() => {
      throw new Error('killed')
    })
    vi.mocked(fs.rmSync).mockImplementationOnce(() => {})
    const metadata = { itemType: 'generated', title: 'A' } as const
    const write = base.knowledge.upsert({
      brandId: BRAND,
      filePath: inKnowledge('a.md'),
      content: '新的文字',
      metadata,
    })
    await expect(write).rejects.toThrow('killed')
    expect([base.read('a.md'), base.knowledge.get(inKnowledge('a.md')).index_status]).toEqual([
      '旧的文字',
      'pending',
    ])

    await base.knowledge.watch(BRAND)
    await expect.poll(() => base.read('a.md')).toBe('新的文字')
    expect(base.knowledge.get(inKnowledge('a.md'))).toMatchObject({
      index_status: 'completed',
      file_size: 12,
      title: 'A',
    })
    expect(base.indexed('新的文字')).toEqual(['a.md'])
  })

  test('leaves an archived document out until it is restored', async () => {
    await base.create('a.md', '归档的文字')
    await base.knowledge.archive(BRAND, inKnowledge('a.md'))
    expect((await base.ask('search', { query: '归档的' })).data).toEqual([])
    base.write('a.md', '改过的归档的文字')
    await base.ask('verifyStartup')
    expect(base.indexed('归档的')).toEqual([])
    await base.knowledge.restore(BRAND, inKnowledge('a.md'))
    expect(base.indexed('归档的')).toEqual(['a.md'])
  })
})

test('a written document is stored with all that is known of it, and recognised as a duplicate', async () => {
  const { knowledge } = base
  const metadata = {
    itemType: 'url',
    title: '文章',
    sourceUrl: 'https://a.cn/x?from=b',
    canonicalUrl: 'https://a.cn/x',
    originalFileName: 'x.html',
    originalFilePath: 'knowledge/x.html',
    fileMime: 'text/markdown',
  } as const
  const write = (content: string) =>
    knowledge.upsert({ brandId: BRAND, filePath: inKnowledge('new/a.md'), content, metadata })
  const item = await write('网页的文字')
  expect(item).toEqual({
    id: 'knowledge/new/a.md',
    brand_id: BRAND,
    item_type: 'url',
    title: '文章',
    file_path: 'knowledge/new/a.md',
    status: 'active',
    parse_status: 'completed',
    index_status: 'completed',
    index_version: 1,
    source_url: 'https://a.cn/x?from=b',
    canonical_url: 'https://a.cn/x',
    original_file_name: 'x.html',
    original_file_path: 'knowledge/x.html',
    file_mime: 'text/markdown',
    file_size: 15,
    file_mtime: fs.statSync(base.pathOf('new/a.md')).mtimeMs,
    content_hash: createHash('sha256').update('网页的文字').digest('hex'),
    created_at: expect.any(String),
    updated_at: expect.any(String),
    ...{ confidence: null, expire_at: null, last_verified_at: null, deleted_at: null },
  })
  expect(knowledge.get(inKnowledge('new/a.md'))).toEqual(item)
  expect((await base.ask('search', { query: '网页的' })).data).toEqual([
    {
      id: 'knowledge/new/a.md',
      title: '文章',
      tags: [],
      file_path: 'knowledge/new/a.md',
      content_snippet: '网页的文字',
      source_url: 'https://a.cn/x?from=b',
    },
  ])
  for (const brandId of [BRAND, OTHER_BRAND]) {
    const duplicate = brandId === BRAND ? { exists: true, item } : { exists: false }
    expect(knowledge.dedupUrl(brandId, 'https://a.cn/x')).toEqual(duplicate)
    expect(knowledge.dedupFile(brandId, item.content_hash!)).toEqual(duplicate)
  }

  vi.mocked(fs.renameSync).mockImplementationOnce(() => {
    throw new Error('denied')
  })
  await expect(write('改过的文字')).rejects.toThrow('denied')
  expect([fs.readdirSync(base.pathOf('new')), base.read('new/a.md')]).toEqual([['a.md'], '网页的文字'])
})

test('a row with an old key is found, and gets the new key when it is written', async () => {
  await base.create('a.md', '旧版本的文字')
  base.db.exec(`BEGIN; PRAGMA defer_foreign_keys = ON;
    UPDATE knowledge_items SET id = 'knowledge/a.md';
    UPDATE knowledge_chunks SET knowledge_item_id = 'knowledge/a.md';
    -- An earlier document at this path was deleted.
    UPDATE knowledge_items SET rowid = 9;
    INSERT INTO knowledge_items (rowid, id, brand_id, item_type, title, file_path, status, created_at, updated_at)
      SELECT 1, 'a.md', brand_id, item_type, '旧', file_path, 'deleted', '', '' FROM knowledge_items; COMMIT`)
  expect(base.knowledge.get(inKnowledge('a.md'), BRAND).status).toBe('active')
  await base.create('a.md', '别家的文字', OTHER_BRAND)
  expect((await base.ask('search', { query: '旧版本' })).data).toMatchObject([{ id: 'knowledge/a.md' }])
  base.write('a.md', '新版本的文字。')
  await base.ask('verifyStartup')
  const keys = base.db.prepare('SELECT id FROM knowledge_items WHERE brand_id = ?').pluck().all(BRAND)
  expect([keys, base.indexed('旧版本')]).toEqual([[`brands/${BRAND}/knowledge/a.md`], []])
})

test('a subfolder that may not be read hides nothing else and keeps its documents in the index', async () => {
  await base.create('a.md', '能读的文字')
  await base.create('locked/b.md', '锁住的文字')
  const { readdir } = await vi.importActual<typeof fsPromises>('node:fs/promises')
  const refuse = (path: unknown, ...rest: unknown[]) =>
    path === base.pathOf('locked')
      ? Promise.reject(Object.assign(new Error('EACCES: permission denied'), { code: 'EACCES' }))
      : (readdir as (...all: unknown[]) => unknown)(path, ...rest)
  vi.mocked(fsPromises.readdir).mockImplementation(refuse as typeof readdir)

  const tree: KnowledgeTreeNode[] = (await base.ask('getTree')).data
  expect(tree.slice(-2)).toMatchObject([{ name: 'locked', isUnreadable: true }, { name: 'a.md' }])
  await base.ask('rebuildIndex')
  expect((await base.ask('verifyStartup')).data).toMatchObject({ totalItems: 2, healthy: 2 })
  expect([base.indexed('能读的'), base.indexed('锁住的')]).toEqual([['a.md'], ['locked/b.md']])
  vi.mocked(fsPromises.readdir).mockReset()
})

test('a rebuild drops the rows of vanished files and keeps the chunks of unreadable and huge ones', async () => {
  const kept = ['huge.md', 'locked.md']
  for (const name of ['gone.md', ...kept]) await base.create(name, '文档的文字')
  fs.rmSync(base.pathOf('gone.md'))
  const failures = [{ code: 'EACCES', syscall: 'open' }, { code: 'ERR_STRING_TOO_LONG' }]
  for (const failure of failures)
    vi.mocked(fs.readFileSync).mockImplementationOnce(() => {
      throw Object.assign(new Error('refused'), failure)
    })
  expect((await base.ask('rebuildIndex')).data).toEqual({ success: true })
  expect([count('knowledge_items'), base.indexed('文档的')]).toEqual([2, kept])
  for (const name of kept) expect(base.knowledge.get(inKnowledge(name)).index_status).toBe('failed')

  // A failing database is no matter of a single file.
  base.db.exec(
    `CREATE TRIGGER refuse BEFORE UPDATE ON knowledge_items BEGIN SELECT raise(ABORT, 'refused'); END`,
  )
  expect((await base.ask('rebuildIndex')).error?.code).toBe('internal')
})

test.each([
  ['delete', {}, 0],
  ['renameItem', { newTitle: 'b', newFileName: 'b' }, 100],
])(
  '%s of a long document that is still being indexed leaves a sound index',
  async (action, input, chunks) => {
    const creating = base.create('a.md', '长'.repeat(200_000))
    await nextTurn()
    expect(base.knowledge.get(inKnowledge('a.md')).index_status).toBe('indexing')
    await Promise.all([creating, base.ask(action, { id: 'a.md', ...input })])
    expect([count('knowledge_chunks'), base.knowledge.get(inKnowledge('a.md')).status]).toEqual([
      chunks,
      'deleted',
    ])
  },
)

describe('watching', () => {
  const reported = () => base.events.map(({ eventType, filename }) => `${eventType} ${filename}`)

  test('indexes and reports every file of a burst, except temporary and hidden ones', async () => {
    await base.create('reports/first.md', '')
    await base.knowledge.watch(BRAND)
    await base.ask('search', { query: '报告' })
    for (const name of ['a.md.tmp', '.hidden/a.md', 'a.md~']) base.write(`reports/${name}`, '一批报告')
    const names = Array.from({ length: 30 }, (_, i) => `reports/${i + 10}.md`)
    for (const name of names) base.write(name, '一批报告')
    await expect.poll(() => base.indexed('一批报告')).toEqual(names)
    expect([...new Set(base.events.map(event => event.filename))].sort()).toEqual(
      names.map(name => `knowledge/${name}`),
    )
  })

  test('reports a replaced file as changed, and follows a deletion and a new file at its path', async () => {
    await base.create('a.md', '第一稿')
    await base.knowledge.watch(BRAND)
    replaceFile(base.pathOf('a.md'), '第二稿')
    await expect.poll(reported).toContain('change knowledge/a.md')
    await expect.poll(() => base.indexed('第二稿')).toEqual(['a.md'])
    expect(reported()).not.toContain('rename knowledge/a.md')

    fs.rmSync(base.pathOf('a.md'))
    await expect.poll(() => base.knowledge.get(inKnowledge('a.md')).status).toBe('deleted')
    base.write('a.md', '第二稿')
    await expect.poll(() => base.indexed('第二稿')).toEqual(['a.md'])
  })

  test('reports a file while a program writes to it without a pause', async () => {
    await base.create('a.md', '')
    await base.knowledge.watch(BRAND)
    const writing = setInterval(() => base.write('a.md', `${performance.now()}`), 10)
    onTestFinished(() => clearInterval(writing))
    await expect.poll(reported).toContain('change knowledge/a.md')
  })

  test('finds a document once after another program has changed the case of its name', async () => {
    await base.create('a.md', '改名的文字')
    await base.knowledge.watch(BRAND)
    fs.renameSync(base.pathOf('a.md'), base.pathOf('A.md'))
    await expect.poll(() => base.indexed('改名的')).toContain('A.md')
    await base.ask('verifyStartup')
    expect(base.indexed('改名的')).toEqual(['A.md'])
  })

  test('tells where another program has moved documents, also while the brand was closed', async () => {
    for (const path of ['a.md', 'docs/b.md', 'docs/c.md', 'gone.md']) await base.create(path, '同样的文字')
    fs.renameSync(base.pathOf('docs'), base.pathOf('notes'))
    await base.knowledge.watch(BRAND)
    await base.ask('search', { query: '文字' })
    const moves = ['docs/b.md', 'docs/c.md'].map(path => ({
      from: inKnowledge(path),
      to: inKnowledge(path.replace('docs', 'notes')),
    }))
    expect(base.moves).toEqual(moves)

    fs.renameSync(base.pathOf('a.md'), base.pathOf('new.md'))
    const renamed = { from: inKnowledge('a.md'), to: inKnowledge('new.md') }
    await expect.poll(() => base.moves, { timeout: 3000 }).toEqual([...moves, renamed])
    fs.rmSync(base.pathOf('gone.md'))
    await expect.poll(() => base.knowledge.get(inKnowledge('gone.md')).status).toBe('deleted')
    expect(base.moves).toHaveLength(3)
  })

  test('the text of an imported document follows it when another program renames it', async () => {
    const rename = (from: string, to: string) => fs.renameSync(base.pathOf(from), base.pathOf(to))
    for (const [second, name] of ['b', 'a'].entries()) {
      base.write(`${name}.pdf`, '%PDF')
      fs.utimesSync(base.pathOf(`${name}.pdf`), 0, second)
      base.write(`_parsed_${name}.pdf.md`, `文字${name}`)
    }
    await base.ask('verifyStartup')
    const texts = () => ['文字a', '文字b'].flatMap(text => base.indexed(text))
    // The text of a document that was deleted meanwhile stays where it is.
    rename('b.pdf', 'c.pdf')
    fs.rmSync(base.pathOf('a.pdf'))
    await base.knowledge.watch(BRAND)
    await base.ask('search', { query: '文字' })
    expect(texts()).toEqual(['_parsed_a.pdf.md', '_parsed_c.pdf.md'])

    rename('c.pdf', '报价.pdf')
    await expect.poll(texts, { timeout: 3000 }).toEqual(['_parsed_a.pdf.md', '_parsed_报价.pdf.md'])
    const renamed = { from: inKnowledge('c.pdf'), to: inKnowledge('报价.pdf') }
    await expect.poll(() => base.moves, { timeout: 3000 }).toContainEqual(renamed)

    // The user may also rename the text alone.
    rename('_parsed_报价.pdf.md', '_parsed_d.pdf.md')
    await base.ask('verifyStartup')
    expect(texts()).toEqual(['_parsed_a.pdf.md', '_parsed_d.pdf.md'])
  })

  test('a document that another program renames back and forth is followed each time', async () => {
    const rename = (from: string, to: string) => fs.renameSync(base.pathOf(from), base.pathOf(to))
    base.write('a.pdf', '%PDF')
    base.write('_parsed_a.pdf.md', '产品文字')
    await base.ask('verifyStartup')
    for (const [from, to] of ['ab', 'ba', 'ab']) {
      rename(`${from}.pdf`, `${to}.pdf`)
      await base.ask('verifyStartup')
      expect(base.moves.pop()).toEqual({ from: inKnowledge(`${from}.pdf`), to: inKnowledge(`${to}.pdf`) })
    }
    rename('b.pdf', 'a.pdf')
    await base.ask('rebuildIndex')
    expect(base.indexed('产品文字')).toEqual(['_parsed_a.pdf.md'])
  })

  test('documents that are moved together keep their own texts, also when one is a copy', async () => {
    for (const [name, second] of Object.entries({ a: 0, b: 1, copy: 0 })) {
      base.write(`${name}.pdf`, '%PDF')
      fs.utimesSync(base.pathOf(`${name}.pdf`), 0, second)
      base.write(`_parsed_${name}.pdf.md`, `产品文字${name}`)
    }
    await base.ask('verifyStartup')
    fs.mkdirSync(base.pathOf('new'))
    for (const name of ['b', 'a']) fs.renameSync(base.pathOf(`${name}.pdf`), base.pathOf(`new/${name}.pdf`))
    fs.rmSync(base.pathOf('copy.pdf'))
    await base.ask('rebuildIndex')
    expect(base.indexed('产品文字b')).toEqual(['new/_parsed_b.pdf.md'])
    expect(base.indexed('产品文字')).toHaveLength(3)
  })

  test('catches up on a brand when it is opened or searched', async () => {
    await base.knowledge.watch(BRAND)
    base.write('a.md', '定时任务的报告', OTHER_BRAND)
    expect((await base.ask('search', { brandId: OTHER_BRAND, query: '定时任务' })).data).toHaveLength(1)
    base.write('b.md', '定时任务的报告', OTHER_BRAND)
    await base.knowledge.watch(OTHER_BRAND)
    await expect.poll(() => base.indexed('定时任务', OTHER_BRAND)).toEqual(['a.md', 'b.md'])

    // The brand that was left is not watched any more.
    for (const brandId of [BRAND, OTHER_BRAND]) base.write('c.md', '', brandId)
    await expect.poll(reported).toContain('rename knowledge/c.md')
    expect(base.events.filter(({ brandId }) => brandId === BRAND)).toEqual([])
  })
})
