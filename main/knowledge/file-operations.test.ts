import * as fs from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import { OTHER_BRAND, openTestKnowledge, type TestKnowledge } from './testing'

vi.mock('node:fs', { spy: true })

let base: TestKnowledge
beforeEach(() => void (base = openTestKnowledge()))
afterEach(() => base.close())

const exists = (path: string) => fs.existsSync(base.pathOf(path))

test('the tree lists system folders, then other folders, then files with their companions', async () => {
  const files = [
    'summary.md',
    '_parsed_report.pdf.md',
    'report.pdf',
    '周报.md',
    '案例.md',
    '.hidden.md',
    '~$port.docx',
    'a.png',
  ]
  for (const path of [...files.map(name => `materials/${name}`), 'a.md', 'z/b.md', 'profile/overview.md'])
    base.write(path, '')
  const tree: KnowledgeTreeNode[] = (await base.ask('getTree')).data
  expect(tree.map(node => node.id.replace('knowledge/', '')).join(' ')).toBe(
    'materials profile competitors products experience reports content z a.md',
  )
  expect(tree[0].children!.map(node => node.name).join(' ')).toBe(
    '案例.md 周报.md report.pdf _parsed_report.pdf.md summary.md',
  )
  expect(tree[0].children![3].item).toMatchObject({ item_type: 'file', original_file_name: 'report.pdf' })
  expect(tree[1].children).toMatchObject([{ name: '品牌概述', isSystemFile: true }])
  expect(tree.filter(node => !node.isSystemDir).map(node => node.name)).toEqual(['z', 'a.md'])
})

test('creating never replaces a file', async () => {
  expect((await base.create('notes/a.md', '第一份文字')).data).toMatchObject({ id: 'knowledge/notes/a.md' })
  expect((await base.create('knowledge/notes/a.md', '第二份文字')).error?.code).toBe('conflict')
  expect([base.read('notes/a.md'), base.indexed('第一份')]).toEqual(['第一份文字', ['notes/a.md']])
})

test('a rename counts as done when the disk has no room for the index and for what else follows it', async () => {
  await base.create('materials/a.md', '长文字'.repeat(20_000))
  const pages = base.db.pragma('page_count', { simple: true })
  base.db.pragma(`max_page_count = ${pages}`)
  vi.spyOn(base.moves, 'push').mockImplementation(() => {
    throw new Error('database or disk is full')
  })
  const renamed = { id: 'materials/a.md', newTitle: 'b', newFileName: 'b.md' }
  const results = [
    await base.ask('renameItem', renamed),
    await base.create('materials/c.md', '新文字'.repeat(50_000)),
  ]
  expect(results.map(({ error }) => error)).toEqual([undefined, undefined])
  expect([exists('materials/a.md'), exists('materials/b.md')]).toEqual([false, true])
  base.db.pragma('max_page_count = 100000')
  await base.ask('verifyStartup')
  expect(base.indexed('新文字')).toEqual(['materials/c.md'])
})

test("one brand's edits, rebuilds and deletions leave another brand's document of the same path", async () => {
  await base.create('materials/a.md', '甲品牌的文字')
  await base.create('materials/a.md', '乙品牌的文字', OTHER_BRAND)
  base.write('materials/a.md', '改过的文字')
  await base.ask('rebuildIndex')
  await base.ask('delete', { id: 'materials/a.md' })

  expect(exists('materials/a.md')).toBe(false)
  expect((await base.ask('get', { id: 'materials/a.md' })).data.status).toBe('deleted')
  expect((await base.ask('getByPath', { filePath: 'materials/a.md' })).data).toBeNull()
  const other = await base.ask('get', { id: 'materials/a.md', brandId: OTHER_BRAND })
  expect(other.data).toMatchObject({ id: 'knowledge/materials/a.md', status: 'active' })
  expect(base.read('materials/a.md', OTHER_BRAND)).toBe('乙品牌的文字')
  expect(base.indexed('乙品牌', OTHER_BRAND)).toEqual(['materials/a.md'])
})

test.each([
  ['delete', {}, undefined],
  ['renameItem', { newTitle: 'b', newFileName: 'b' }, 'knowledge/b.md'],
  ['moveItem', { targetDirPath: 'knowledge/knowledge/c' }, 'knowledge/c/a.md'],
])(
  '%s in a folder named "knowledge" leaves the file of the same name above it',
  async (action, input, moved) => {
    await base.create('knowledge/a.md', '外面的文字')
    await base.create('knowledge/knowledge/a.md', '里面的文字')
    const tree: KnowledgeTreeNode[] = (await base.ask('getTree')).data
    const { id } = tree.find(node => node.name === 'knowledge')!.children![0]
    expect((await base.ask(action, { id, ...input })).error).toBeUndefined()
    expect([base.read('a.md'), exists('knowledge/a.md')]).toEqual(['外面的文字', false])
    expect([base.indexed('外面的'), base.indexed('里面的')]).toEqual([['a.md'], moved ? [moved] : []])
  },
)

test.each([
  ['delete', { id: 'profile/overview.md' }, '系统核心文件不允许删除'],
  ['delete', { id: 'materials/../profile/overview.md' }, '系统核心文件不允许删除'],
  ['deleteDirectory', { dirPath: 'knowledge/profile/' }, '系统核心文件不允许删除'],
  ['moveItem', { id: 'profile/overview.md', targetDirPath: '' }, '系统核心文件不允许移动'],
  ['moveDirectory', { dirPath: 'profile', targetDirPath: 'a' }, '系统核心文件不允许移动'],
  ['renameItem', { id: 'profile/overview.md', newTitle: 'x', newFileName: 'x' }, '系统核心文件不允许重命名'],
  ['renameDirectory', { oldDirPath: 'profile', newDirPath: 'x' }, '系统核心文件不允许重命名'],
  ['deleteDirectory', { dirPath: '' }, 'Path traversal not allowed'],
  ['delete', { id: '../logo.png' }, 'Path traversal not allowed'],
  ['delete', { id: 'link/logo.png' }, 'Path traversal not allowed'],
  ['moveDirectory', { dirPath: 'a', targetDirPath: 'a/b' }, '不能把文件夹移动到它自己的子文件夹中'],
])('%s refuses %j', async (action, input, message) => {
  for (const path of ['profile/overview.md', '../logo.png', 'a/b/c.md']) base.write(path, 'kept')
  fs.symlinkSync('..', base.pathOf('link'), 'junction')
  expect((await base.ask(action, input)).error).toMatchObject({ code: 'validation', message })
  expect(['profile/overview.md', '../logo.png', 'a/b/c.md'].every(exists)).toBe(true)
})

test('a file that cannot be removed fails its deletion and stays searchable', async () => {
  await base.create('a.md', '正在使用的文档')
  vi.mocked(fs.unlinkSync).mockImplementation(() => {
    throw Object.assign(new Error('busy'), { code: 'EBUSY' })
  })
  onTestFinished(() => void vi.mocked(fs.unlinkSync).mockReset())
  expect((await base.ask('delete', { id: 'a.md' })).error?.code).toBe('io_error')
  expect(base.indexed('正在使用')).toEqual(['a.md'])
})

test('deleting a folder leaves siblings whose names are alike', async () => {
  for (const folder of ['2024_Q1', '2024-Q1', '2024_Q10']) await base.create(`${folder}/a.md`, '季度报告')
  await base.ask('deleteDirectory', { dirPath: '2024_Q1' })
  expect([exists('2024_Q1'), base.indexed('季度报告')]).toEqual([false, ['2024-Q1/a.md', '2024_Q10/a.md']])
})

test('a new document at the old path of a renamed folder does not displace the renamed one', async () => {
  await base.create('a/x.md', '同样的词，旧文档')
  await base.ask('renameDirectory', { oldDirPath: 'a', newDirPath: 'b' })
  await base.create('a/x.md', '同样的词，新文档')
  expect(base.indexed('同样的词')).toEqual(['a/x.md', 'b/x.md'])
})

test('renaming keeps the extension and refuses a name that is taken', async () => {
  await base.create('report.md', '报告的文字')
  await base.create('taken.md', '')
  const rename = (newFileName: string) =>
    base.ask('renameItem', { id: 'report.md', newTitle: '摘要', newFileName })
  expect((await rename('taken')).error?.message).toBe('目标文件已存在')
  expect((await rename('summary')).data).toMatchObject({ id: 'knowledge/summary.md', title: '摘要' })
  expect(base.indexed('报告的')).toEqual(['summary.md'])
})

test('a rename can change only the case of a name', async () => {
  base.write('docs/report.pdf', '%PDF')
  await base.create('docs/_parsed_report.pdf.md', '报告的文字')
  const renamed = { id: 'docs/report.pdf', newTitle: 'x', newFileName: 'Report' }
  expect((await base.ask('renameItem', renamed)).data).toMatchObject({ id: 'knowledge/docs/Report.pdf' })
  await base.ask('renameDirectory', { oldDirPath: 'docs', newDirPath: 'Docs' })
  expect(fs.readdirSync(base.pathOf('')).filter(name => /docs/i.test(name))).toEqual(['Docs'])
  expect(fs.readdirSync(base.pathOf('Docs'))).toEqual(['_parsed_Report.pdf.md', 'Report.pdf'].sort())
  expect(base.indexed('报告的')).toEqual(['Docs/_parsed_Report.pdf.md'])
  expect(base.moves.filter(({ to }) => to === null)).toEqual([])
})

describe.each([
  ['moveItem', { id: 'from/docs/a.md', targetDirPath: 'to/docs' }, 'from/docs/0.md'],
  ['moveDirectory', { dirPath: 'from/docs', targetDirPath: 'to' }, 'to/docs/0.md'],
])('%s onto a name that is taken', (action, input, bystanderAfterMove) => {
  test.each([
    [undefined, { conflict: true, targetPath: 'knowledge/to/docs/a.md' }, 'from/docs/a.md', ['to/docs/a.md']],
    ['cancel', {}, 'from/docs/a.md', ['to/docs/a.md']],
    ['keepBoth', {}, 'to/docs/a_copy.md', ['to/docs/a.md']],
    ['overwrite', {}, 'to/docs/a.md', []],
  ])('with the resolution %s', async (conflictResolution, reply, moved, stayed) => {
    await base.create('from/docs/0.md', '旁边的文字')
    await base.create('from/docs/a.md', '移动的文字')
    await base.create('to/docs/a.md', '原有的文字')
    expect((await base.ask(action, { ...input, conflictResolution })).data).toEqual(reply)
    expect([base.indexed('移动的'), base.indexed('原有的')]).toEqual([[moved], stayed])
    expect(base.read(moved)).toBe('移动的文字')
    const bystander = moved.startsWith('from/') ? 'from/docs/0.md' : bystanderAfterMove
    expect(base.indexed('旁边的')).toEqual([bystander])
    expect(exists('from/docs')).toBe(bystander.startsWith('from/'))
  })
})

test('a document whose name leaves no room for the suffix of a copy can be moved beside another one', async () => {
  const name = `${'长'.repeat(84)}.md`
  for (const folder of ['from', 'to']) await base.create(`${folder}/${name}`, folder)
  const move = { id: `from/${name}`, targetDirPath: 'to', conflictResolution: 'keepBoth' }
  expect(await base.ask('moveItem', move)).toEqual({ data: {} })
  expect(base.read(`to/${'长'.repeat(66)}_copy.md`)).toBe('from')
})

test.each([
  ['moveItem', { id: 'docs/a.md', targetDirPath: 'docs' }],
  ['moveDirectory', { dirPath: 'docs', targetDirPath: '' }],
])('%s to where the entry already is changes nothing', async (action, input) => {
  await base.create('docs/a.md', '文字')
  for (const conflictResolution of [undefined, 'overwrite', 'keepBoth']) {
    expect(await base.ask(action, { ...input, conflictResolution })).toEqual({ data: {} })
    expect([fs.readdirSync(base.pathOf('docs')), base.read('docs/a.md')]).toEqual([['a.md'], '文字'])
  }
})

test('the window is told where files and folders went', async () => {
  for (const path of ['a/x.md', 'a/_parsed_y.pdf.md', 'c/x.md', 'd/z.md']) await base.create(path, '')
  base.write('a/y.pdf', '')
  await base.ask('renameItem', { id: 'a/y.pdf', newTitle: 'w', newFileName: 'w' })
  await base.ask('moveItem', { id: 'a/x.md', targetDirPath: 'c', conflictResolution: 'overwrite' })
  await base.ask('renameDirectory', { oldDirPath: 'c', newDirPath: 'e' })
  await base.ask('deleteDirectory', { dirPath: 'd' })
  const inShort = base.moves.map(({ from, to }) => `${from} ${to}`.replaceAll('knowledge/', ''))
  expect(inShort).toEqual([
    'a/y.pdf a/w.pdf',
    'a/_parsed_y.pdf.md a/_parsed_w.pdf.md',
    'c/x.md null',
    'a/x.md c/x.md',
    'c e',
    'd null',
  ])
})

test('a merged folder takes along the pictures that its documents show', async () => {
  await base.create('from/docs/a.md', '![](img/p.png)')
  base.write('from/docs/img/p.png', 'picture')
  base.write('to/docs/img/q.png', 'other')
  expect((await base.ask('moveDirectory', { dirPath: 'from/docs', targetDirPath: 'to' })).data).toEqual({})
  expect([base.read('to/docs/img/p.png'), exists('from/docs')]).toEqual(['picture', false])
})

test('a merged folder is gone before its documents are indexed, so that an import goes to the new place', async () => {
  for (const name of ['a.md', 'b.md']) await base.create(`from/docs/${name}`, '文字')
  await base.create('to/docs/c.md', '')
  const merging = base.ask('moveDirectory', { dirPath: 'from/docs', targetDirPath: 'to' })
  while (exists('from/docs/a.md')) await nextTurn()
  expect(exists('from/docs')).toBe(false)
  expect((await merging).data).toEqual({})
})

test('merging a folder into its own parent loses no file', async () => {
  await base.create('a/a/a/x.md', '深处的文字')
  await base.create('a/a/x.md', '浅处的文字')
  expect((await base.ask('moveDirectory', { dirPath: 'a/a', targetDirPath: '' })).data).toEqual({})
  expect([base.read('a/x.md'), base.read('a/a/x.md')]).toEqual(['浅处的文字', '深处的文字'])
  expect([base.indexed('浅处的'), base.indexed('深处的')]).toEqual([['a/x.md'], ['a/a/x.md']])
})

describe("an imported document's companion", () => {
  async function importPdf(folder: string, text: string, companion = '_parsed_a.pdf.md') {
    base.write(`${folder}/a.pdf`, '%PDF')
    await base.create(`${folder}/${companion}`, text)
  }

  test.each([
    ['delete', {}, []],
    ['renameItem', { newTitle: 'b', newFileName: 'b' }, ['from/_parsed_b.pdf.md']],
    ['moveItem', { targetDirPath: 'to' }, ['to/_parsed_a.pdf.md']],
  ])('follows %s', async (action, input, found) => {
    for (const companion of ['_parsed_a.pdf.md', '_parsed_a.md']) {
      await importPdf('from', '手册的文字', companion)
      expect((await base.ask(action, { id: 'from/a.pdf', ...input })).error).toBeUndefined()
      expect([exists(`from/${companion}`), base.indexed('手册的')]).toEqual([false, found])
      for (const dirPath of ['from', 'to']) await base.ask('deleteDirectory', { dirPath })
    }
  })

  test('is left alone by a document of another type with the same base name', async () => {
    await importPdf('from', '手册的文字', '_parsed_a.md')
    base.write('from/a.docx', '')
    await base.ask('delete', { id: 'from/a.docx' })
    expect(base.indexed('手册的')).toEqual(['from/_parsed_a.md'])
  })

  test('keeps its name from being taken after its document was removed from outside', async () => {
    await importPdf('from', '手册的文字')
    await base.create('from/_parsed_b.pdf.md', '留下的文字')
    const reply = await base.ask('renameItem', { id: 'from/a.pdf', newTitle: 'b', newFileName: 'b' })
    expect([reply.error?.code, base.read('from/_parsed_b.pdf.md')]).toEqual(['conflict', '留下的文字'])
  })

  test.each([undefined, 'overwrite'])(
    'stays with it when it cannot be renamed (%s), and nothing is replaced',
    async conflictResolution => {
      await importPdf('from', '手册的文字')
      if (conflictResolution) await importPdf('to', '原有的文字', '_parsed_a.md')
      const { renameSync } = await vi.importActual<typeof fs>('node:fs')
      vi.mocked(fs.renameSync).mockImplementation((from, to) => {
        if (/from.*_parsed_a.pdf.md$/.test(String(from)))
          throw Object.assign(new Error('failed'), { code: 'EIO' })
        renameSync(from, to)
      })
      onTestFinished(() => void vi.mocked(fs.renameSync).mockReset())
      const move = { id: 'from/a.pdf', targetDirPath: 'to', conflictResolution }
      expect((await base.ask('moveItem', move)).error).toBeDefined()
      expect(fs.readdirSync(base.pathOf('from'))).toEqual(['_parsed_a.pdf.md', 'a.pdf'])
      expect(fs.readdirSync(base.pathOf('to'))).toEqual(conflictResolution ? ['_parsed_a.md', 'a.pdf'] : [])
      expect([base.indexed('手册的'), base.moves]).toEqual([['from/_parsed_a.pdf.md'], []])
    },
  )

  test.each([
    ['keepBoth', 'to/docs/_parsed_a_copy.pdf.md', ['to/docs/_parsed_a.md']],
    ['overwrite', 'to/docs/_parsed_a.pdf.md', []],
  ])('stays with it when folders are merged with %s', async (conflictResolution, moved, stayed) => {
    await importPdf('from/docs', '移动的文字')
    await importPdf('to/docs', '原有的文字', '_parsed_a.md')
    await base.ask('moveDirectory', { dirPath: 'from/docs', targetDirPath: 'to', conflictResolution })
    expect([base.indexed('移动的'), base.indexed('原有的')]).toEqual([[moved], stayed])
  })
})
