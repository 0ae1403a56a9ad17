import * as fs from 'node:fs'
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { CFB, utils, write } from '@e965/xlsx'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { companionName } from '../../../common/knowledge'
import { LIMITS } from '../../../common/limits'
import { AppSettingsRepo } from '../../db/app-settings-repo'
import { BrandRepo } from '../../db/brand-repo'
import { registerDialogSelectedPath } from '../../ipc/dialog-files'
import { registerImportRequests } from '../../ipc/import-requests'
import { BRAND, buildThreads, OTHER_BRAND, openTestKnowledge, type TestKnowledge } from '../testing'
import { createImports } from './imports'
import { parseDocument } from './parsers'
import { findLines, joinPages } from './pdf-layout'
import { chinesePdf, wordDocument } from './testing-documents'
import { UnfinishedImports } from './unfinished-imports'

vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })

let programDir: string
let base: TestKnowledge
const withoutWindow = { webViews: { get: () => undefined }, broadcast() {} }
const startImports = (dir = programDir) =>
  createImports({ db: base.db, knowledge: base.knowledge, programDir: dir, ...withoutWindow })
beforeAll(async () => {
  programDir = await buildThreads('main/knowledge/import/parse-thread.ts')
  symlinkSync(resolve('node_modules/pdfjs-dist/cmaps'), join(programDir, 'cmaps'), 'junction')
})
afterAll(() => rmSync(programDir, { recursive: true }))
beforeEach(() => {
  base = openTestKnowledge({ programDir })
  registerImportRequests(base.application.ipc, startImports())
  mkdirSync(base.pathOf('materials'), { recursive: true })
})
afterEach(() => base.close())

/** Writes a file outside the knowledge base and lets the user choose it. */
function choose(name: string, content: string | Uint8Array) {
  const path = join(base.userDataDir, name)
  writeFileSync(path, content)
  registerDialogSelectedPath(path)
  return path
}
const importFile = (filePath: string) => base.ask('importFile', { filePath })
const stored = () => readdirSync(base.pathOf('materials')).sort()
const report = chinesePdf([['第一页介绍公司的历史和团队。'], ['第二页讲净⽔器的⻓效滤芯59\u301c99元。']])

test('a PDF is kept beside its text, once per choice and under a free name', async () => {
  const path = choose('report.pdf', report)
  const item = { id: 'knowledge/materials/_parsed_report.pdf.md', item_type: 'file', title: 'report' }
  expect((await importFile(path)).data).toMatchObject(item)
  expect((await importFile(path)).error?.message).toBe('File was not selected via dialog')
  await importFile(choose('report.pdf', report))
  rmSync(base.pathOf('materials/report_1.pdf'))
  await importFile(choose('report.pdf', report))

  const companions = ['_parsed_report.pdf.md', '_parsed_report_1.pdf.md', '_parsed_report_2.pdf.md']
  expect(stored()).toEqual([...companions, 'report.pdf', 'report_2.pdf'])
  expect(readFileSync(base.pathOf('materials/report.pdf'))).toEqual(report)
  expect(base.indexed('净水器的长效滤芯59～99元')).toEqual(companions.map(name => `materials/${name}`))
})

const heading = '家用反渗透净水器的安装说明'
const narrowColumn = ['产品研发与制造全部在杭', '州完成，热线为400-', '820，售1,299.0', '0']
const rows = [
  '前置滤芯    每六个月更换一次    价格五十九元',
  '反渗透膜    每三年更换一次    价格三百九十九元',
]
test.each([
  ['words in several fonts', ['净水¦器 L¦3¦ Pro¦ 只要 ¥¦2,¦309¦.¦30'], '净水器 L3 Pro 只要 ¥2,309.30'],
  ['words and prices in a narrow column', narrowColumn, narrowColumn.join('')],
  ['words in a table cell', ['L系列厨下', '净水器↑     ¥3,299'], 'L系列厨下净水器 ¥3,299'],
  ['table rows apart', rows, rows.join(' ').replace(/ +/g, ' ')],
  ['titles with wide letter spacing', ['净 水 器 手 册 2026'], '净水器手册 2026'],
  ['justified lines', ['滤 芯 “ 以 换 代 修 ” ， 热线： 400-820'], '滤芯“以换代修”，热线：400-820'],
  ['divided words', ['Our filters are in-', 'creasingly popular'], 'Our filters are increasingly popular'],
  ['the punctuation of vertical text', ['﹃禾烛﹄︐二〇一六年︒'], '“禾烛”，二〇一六年。'],
  ['phrases that Word shows with gaps', ['于 2026 年推出 L3 Pro 净水器'], '于2026年推出L3 Pro净水器', 'Word'],
])('a PDF keeps %s', async (_, lines, text, program?: string) => {
  await importFile(choose('a.pdf', chinesePdf([[heading, ...lines]], { program })))
  expect(base.read('materials/_parsed_a.pdf.md')).toBe(`${heading} ${text}`)
})

test('the text of a PDF reads as text, and signs that format nothing are found as they were written', async () => {
  const pages = [
    ['# 净水器<b>新品</b>'],
    ['- 滤芯a*b*c，尺寸3*4，图file_name.png'],
    ['1. 安装说明与注意事项'],
  ]
  await importFile(choose('a.pdf', chinesePdf(pages)))
  const text = base.read('materials/_parsed_a.pdf.md')
  expect(text).toBe(
    '\\# 净水器\\<b>新品\\</b>\n\n\\- 滤芯a*b*c，尺寸3*4，图file_name.png\n\n1. 安装说明与注意事项',
  )
  expect(base.indexed('滤芯a*b*c，尺寸3*4')).toHaveLength(1)
})

test.each([
  [
    'Arabic words, whose letters come from the left',
    'rtl',
    [
      ['ﻊ', 0, 0],
      ['ﺒ', 5, 0],
      ['ﻧ', 10, 0],
    ],
    'نبع',
  ],
  [
    'vertical text',
    'ltr',
    [
      ['禾', 300, 30],
      ['，', 300, 20],
      ['“', 300, 15],
      ['烛', 300, 5],
    ],
    '禾，“烛',
  ],
] as const)('a PDF keeps %s', (_, dir, characters, text) => {
  const items = characters.map(([str, x, y]) => ({
    str,
    dir,
    transform: [10, 0, 0, 10, x, y],
    width: dir === 'rtl' ? 5 : 10,
    height: 10,
    hasEOL: dir === 'ltr',
  }))
  expect(joinPages([findLines(items, [])], '')).toBe(text)
})

test('a PDF keeps words that wrap between lines with larger prices', () => {
  const lines: [y: number, ...parts: [text: string, size: number, from: number, to: number][]][] = [
    [100, ['反渗透膜每三年更换，', 10, 0, 110]],
    [80, ['滤芯现在只要', 10, 0, 60], ['299', 20, 60, 94]],
    [65, ['元起，安装只要', 10, 0, 80]],
    [45, ['59', 20, 0, 23], ['元。', 10, 23, 43]],
  ]
  const items = lines.flatMap(([y, ...parts]) =>
    parts.map(([str, size, from, to], i) => ({
      str,
      dir: 'ltr',
      transform: [size, 0, 0, size, from, y],
      width: to - from,
      height: size,
      hasEOL: i === parts.length - 1,
    })),
  )
  const text = '反渗透膜每三年更换，滤芯现在只要299元起，安装只要59元。'
  expect(joinPages([findLines(items, [])], '')).toBe(text)
})

test.each(['见https://a.cn/a?b=1，这里介绍净水器。', '下载手册.pdf后，再按其中的说明安装。'])(
  'a short PDF is no scan because it says "%s"',
  async line => {
    expect((await importFile(choose('a.pdf', chinesePdf([[line]])))).error).toBeUndefined()
  },
)

test('the values of a form follow their labels', async () => {
  const form = chinesePdf([['请填写以下信息并发回市场部', '公司名称：', '联系人：']], {
    fieldValue: '禾烛科技',
  })
  await importFile(choose('a.pdf', form))
  expect(base.read('materials/_parsed_a.pdf.md')).toContain('公司名称： 禾烛科技 联系人：')
})

test('the symbols that mark list items in a PDF become readable', async () => {
  const items = ['\uf095 大豆蜡香薰蜡烛的说明文字', '\uf0fe 木质灯芯可以燃烧五十小时']
  await importFile(choose('a.pdf', chinesePdf([items])))
  expect(base.read('materials/_parsed_a.pdf.md')).toBe(
    '• 大豆蜡香薰蜡烛的说明文字 ☑ 木质灯芯可以燃烧五十小时',
  )
})

test('a name that leaves no room for a companion or a counter is shortened', async () => {
  const pdf = '品'.repeat(81)
  const text = '牌'.repeat(84)
  const short = '品'.repeat(66)
  for (const name of [`${pdf}.pdf`, `${pdf}.pdf`, `${text}.md`, `${text}.md`])
    expect((await importFile(choose(name, report))).error).toBeUndefined()
  const documents = [`${short}.pdf`, `${short}_1.pdf`]
  const texts = [`${text}.md`, `${'牌'.repeat(66)}_1.md`]
  expect(stored()).toEqual([...documents.map(companionName), ...documents, ...texts].sort())
})

test('a Word document becomes Markdown with its tables and without its pictures', async () => {
  const picture = `<img src="data:image/png;base64,${readFileSync('ui/kit/platform-logos/kimi.png', 'base64')}">`
  const table = '<table><tr><td>型号</td><td>价格</td></tr><tr><td>Air</td><td>129</td></tr></table>'
  await importFile(choose('手册.docx', await wordDocument(`<h1>安装</h1>${table}${picture}`)))
  expect(base.read('materials/_parsed_手册.docx.md')).toBe(
    '# 安装\n\n| 型号 | 价格 |\n| --- | --- |\n| Air | 129 |',
  )
})

test('a Word document is read that consists of an embedded web page', async () => {
  const page =
    '<html><head><title>无</title></head><body><h1 class=3D"a">=E7=A6=BE烛</h1><p>香=\r\n薰</p></body></html>'
  const archive = CFB.read(await wordDocument(''), { type: 'buffer' })
  CFB.utils.cfb_add(
    archive,
    '/word/afchunk.mht',
    Buffer.from(`Content-Type: text/html\r\n\r\n${page}\r\n--end--`),
  )
  await importFile(choose('a.docx', CFB.write(archive, { type: 'buffer', fileType: 'zip' }) as Uint8Array))
  expect(base.read('materials/_parsed_a.docx.md')).toBe('# 禾烛\n\n香薰')
})

test('a Word document is read even if the web site that made it put a line break before it', async () => {
  const bytes = [Buffer.from('\r\n'), await wordDocument('<p>禾烛</p>')]
  await importFile(choose('a.docx', Buffer.concat(bytes)))
  expect(base.read('materials/_parsed_a.docx.md')).toBe('禾烛')
})

test('a numbered list in a text box of Word goes on after a paragraph that interrupts it', async () => {
  const html = '<ol><li>甲</li></ol><p>说明</p><ol><li>乙</li></ol>'
  const archive = CFB.read(await wordDocument(html), { type: 'buffer' })
  const part = CFB.find(archive, 'document.xml')!
  const name = 'mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"'
  const inBox = (text: string) =>
    `<${name}><mc:Choice>${text}</mc:Choice><mc:Fallback>${text}</mc:Fallback></mc:AlternateContent>`
  part.content = Buffer.from(
    String(part.content)
      .replace(/<w:numId w:val="\d+"/g, '<w:numId w:val="1"')
      .replace(/<w:p>.*<\/w:p>/s, inBox),
  )
  await importFile(choose('步骤.docx', CFB.write(archive, { type: 'buffer', fileType: 'zip' }) as Uint8Array))
  expect(base.read('materials/_parsed_步骤.docx.md')).toBe('1.  甲\n\n说明\n\n2.  乙')
})

test('a Word document keeps the text of its fields, formulas and boxes, and below its phonetic guides', async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
  const guide = `<w:ruby><w:rt>${run('hé')}</w:rt><w:rubyBase>${run('禾')}</w:rubyBase></w:ruby>`
  const archive = CFB.read(await wordDocument('<p>烛</p>'), { type: 'buffer' })
  const part = CFB.find(archive, 'document.xml')!
  const field = `<w:fldSimple w:instr="MERGEFIELD a">${run('张晓燕，')}</w:fldSimple>`
  const checkbox = '<w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"/>'
  const box = `<w:sdt><w:sdtPr>${checkbox}</w:sdtPr><w:sdtContent>${run('☒')}</w:sdtContent></w:sdt>`
  const partOf = (name: string, text: string) => `<m:${name}><m:r><m:t>${text}</m:t></m:r></m:${name}>`
  const formula = `<m:oMath><m:f>${partOf('num', 'a+1')}${partOf('den', '2')}</m:f></m:oMath>`
  part.content = Buffer.from(
    String(part.content).replace('<w:r>', `${field}${box}${formula}<w:r>${guide}</w:r><w:r>`),
  )
  await importFile(choose('信.docx', CFB.write(archive, { type: 'buffer', fileType: 'zip' }) as Uint8Array))
  expect(base.read('materials/_parsed_信.docx.md')).toBe('张晓燕，☒(a+1)/(2)禾烛')
})

test.each([
  ['UTF-8', Buffer.from('\ufeff净水器')],
  ['GBK', Buffer.from('bebbcbaec6f7', 'hex')],
  ['UTF-16 LE', Buffer.from('\ufeff净水器', 'utf16le')],
  ['UTF-16 BE', Buffer.from('\ufeff净水器', 'utf16le').swap16()],
])('a text in %s is stored as UTF-8', async (_, bytes) => {
  expect((await importFile(choose('Notes.TXT', bytes))).data.id).toBe('knowledge/materials/Notes.txt')
  expect(base.read('materials/Notes.txt')).toBe('净水器')
})

test('a batch reports each failure, stores nothing for it and goes on', async () => {
  const container = CFB.utils.cfb_new()
  CFB.utils.cfb_add(container, '/EncryptedPackage', [1])
  const encrypted = CFB.write(container, { type: 'buffer' })
  const stamps = [
    'Page 1 of 3 2024-05-06 12:30 file:///C:/scan.png',
    '扫描件_0001.jpg (1200x800) 2024.05.06 1 / 3',
  ]
  const filePaths = [
    choose('scan.pdf', chinesePdf([stamps, stamps, stamps])),
    choose('unmapped.pdf', chinesePdf([['\x01天地玄黄'.repeat(9)]])),
    choose('large.txt', Buffer.alloc(LIMITS.MAX_FILE_SIZE + 1)),
    choose('broken.pdf', 'no PDF'),
    choose('secret.docx', encrypted as Uint8Array),
    choose('renamed.txt', encrypted as Uint8Array),
    choose('a.md', '# 好文档'),
  ]
  const { data } = await base.ask('importBatch', { filePaths })
  expect(data.results).toMatchObject([
    { fileName: 'a.md', status: 'success', itemId: 'knowledge/materials/a.md' },
    {
      status: 'failed',
      error: { code: 'parse_failed', details: { fileName: 'scan.pdf', type: 'scanned_pdf' } },
    },
    { error: { code: 'parse_failed', details: { type: 'scanned_pdf' } } },
    { error: { code: 'file_too_large', details: { limitMB: 20, fileSize: LIMITS.MAX_FILE_SIZE + 1 } } },
    { error: { code: 'parse_failed', details: { type: 'corrupted_file' } } },
    { error: { code: 'parse_failed', details: { type: 'encrypted_word' } } },
    { error: { code: 'parse_failed', details: { type: 'corrupted_file' } } },
  ])
  expect(data.failedTasks[0].context).toEqual({ filePath: filePaths[0] })
  expect(stored()).toEqual(['a.md'])
  const outside = await base.ask('importBatch', { filePaths, targetDirPath: '../x' })
  expect(outside.error?.message).toBe('Path traversal not allowed')
})

test('after a crash, the files that are missing are named and can be imported into their folder', async () => {
  const filePaths = ['a.md', 'broken.pdf', 'b.md', 'gone.md', 'c.md'].map(name => choose(name, name))
  vi.mocked(writeFile)
    .mockClear()
    .mockImplementationOnce(async path => writeFileSync(path as string, 'a.md'))
    .mockReturnValueOnce(new Promise(() => {}))
  void base.ask('importBatch', { filePaths, targetDirPath: 'old' })
  await expect.poll(() => vi.mocked(writeFile).mock.calls.length).toBe(2)
  expect((await base.ask('listUnfinishedImports')).data).toEqual([])

  rmSync(filePaths[3])
  const imports = startImports()
  registerImportRequests(base.application.ipc, imports)
  await base.ask('renameDirectory', { oldDirPath: 'old', newDirPath: 'new' })
  imports.unfinished.follow({ brandId: BRAND, moves: base.moves })
  const left = (await base.ask('listUnfinishedImports')).data
  expect(left).toEqual([{ id: expect.any(String), fileNames: ['broken.pdf', 'b.md', 'gone.md', 'c.md'] }])
  expect((await base.ask('resumeImport', left[0])).data.results).toMatchObject([
    { itemId: 'knowledge/new/b.md' },
    { itemId: 'knowledge/new/c.md' },
    { fileName: 'broken.pdf', error: { code: 'parse_failed' } },
    { fileName: 'gone.md', error: { code: 'not_found' } },
  ])
  expect((await base.ask('listUnfinishedImports')).data).toEqual([])
})

test.each([
  [0, ['a.pdf'], []],
  [1, ['a.pdf'], ['_parsed_a.pdf.md']],
  [2, undefined, ['_parsed_a.pdf.md', 'a.pdf']],
])(
  'a crash after %i files got their names neither loses the import nor repeats it',
  async (named, left, files) => {
    const { renameSync } = await vi.importActual<typeof fs>('node:fs')
    let renames = 0
    vi.mocked(fs.renameSync).mockImplementation((from, to) => {
      if (renames++ < named) renameSync(from, to)
    })
    onTestFinished(() => void vi.mocked(fs.renameSync).mockReset())
    // The killed process stores nothing after that.
    const killed = vi.spyOn(UnfinishedImports.prototype, 'settle').mockReturnValue()
    await base.ask('importBatch', { filePaths: [choose('a.pdf', report)] })
    killed.mockRestore()
    registerImportRequests(base.application.ipc, startImports())
    expect((await base.ask('listUnfinishedImports')).data[0]?.fileNames).toEqual(left)
    expect(stored()).toEqual(files)
  },
)

test('the rest of a batch follows its renamed or merged folder, and is not imported once that is deleted', async () => {
  const filePaths = ['a.md', 'b.md', 'c.md', 'd.md'].map(name => choose(name, name))
  mkdirSync(base.pathOf('to/new'), { recursive: true })
  const changes = [
    ['createDirectory', { dirPath: 'old' }],
    ['renameDirectory', { oldDirPath: 'old', newDirPath: 'new' }],
    ['moveDirectory', { dirPath: 'new', targetDirPath: 'to' }],
    ['deleteDirectory', { dirPath: 'to' }],
  ] as const
  let written = 0
  vi.mocked(writeFile).mockImplementation(async (path, content) => {
    writeFileSync(path as string, content as string)
    const [action, input] = changes[written++]
    expect((await base.ask(action, input)).error).toBeUndefined()
  })
  onTestFinished(() => void vi.mocked(writeFile).mockReset())
  const { data } = await base.ask('importBatch', { filePaths, targetDirPath: 'old' })
  expect(data.results).toMatchObject([
    { itemId: 'knowledge/old/a.md' },
    { itemId: 'knowledge/new/b.md' },
    { itemId: 'knowledge/to/new/c.md' },
    { fileName: 'd.md', error: { code: 'not_found' } },
  ])
  expect(readdirSync(base.pathOf(''))).toEqual(['materials'])
})

test('the rest of a batch does not bring back the folder of a deleted brand', async () => {
  new BrandRepo(base.db).update(BRAND, { status: 'archived' })
  rmSync(base.pathOf(''), { recursive: true })
  expect((await importFile(choose('a.md', 'a'))).error).toMatchObject({ code: 'not_found' })
  expect(fs.existsSync(base.pathOf(''))).toBe(false)
})

test('an unfinished import is forgotten together with its brand', async () => {
  const unfinished = new AppSettingsRepo(() => base.db)
  unfinished.set('file_import_x', JSON.stringify({ brandId: OTHER_BRAND, filePaths: ['/a.md'] }))
  expect((await base.ask('listUnfinishedImports')).data).toHaveLength(1)
  new BrandRepo(base.db).update(OTHER_BRAND, { status: 'archived' })
  expect((await base.ask('listUnfinishedImports')).data).toEqual([])
  expect((await base.ask('resumeImport', { id: 'x' })).error?.code).toBe('not_found')
})

test('an import counts as done when the disk has no room for the index', async () => {
  const filePath = choose('a.md', '长文字'.repeat(100_000))
  base.db.pragma(`max_page_count = ${base.db.pragma('page_count', { simple: true })}`)
  expect((await importFile(filePath)).error).toBeUndefined()
  expect(stored()).toEqual(['a.md'])
})

test('a small file whose parser never ends holds up its batch for half a minute at most', async () => {
  const stuckDir = join(base.userDataDir, 'program')
  mkdirSync(stuckDir)
  writeFileSync(join(stuckDir, 'parse-thread.js'), 'for (;;);')
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const importing = startImports(stuckDir).queueFor(BRAND).importFile(choose('a.pdf', report))
  const failure = expect(importing).rejects.toMatchObject({ code: 'too_complex' })
  while (!vi.getTimerCount()) await new Promise(setImmediate)
  await vi.advanceTimersByTimeAsync(31_000)
  await failure
})

test.each([
  ['ENOSPC', { code: 'disk_full' }],
  ['EROFS', { code: 'io_error', details: { type: 'permission_denied' } }],
])(
  'a failed write (%s) tells the reason and leaves neither the document nor its companion',
  async (code, error) => {
    vi.mocked(writeFile)
      .mockImplementationOnce(async path => writeFileSync(path as string, report))
      .mockRejectedValueOnce(Object.assign(new Error('refused'), { code }))
    expect((await importFile(choose('report.pdf', report))).error).toMatchObject(error)
    expect(stored()).toEqual([])
  },
)

test('a workbook becomes one table per sheet', async () => {
  const book = utils.book_new()
  utils.book_append_sheet(book, utils.aoa_to_sheet([['型号'], [' '], ['a|b\nc', 12]]), '价格')
  utils.book_append_sheet(book, utils.aoa_to_sheet([]), '空')
  const filePath = choose('a.xlsx', write(book, { type: 'buffer' }))
  expect(await parseDocument({ filePath, cMapsDir: '' })).toEqual({
    content: '## 价格\n\n| 型号 |  |\n| --- | --- |\n| a\\|b c | 12 |\n\n## 空\n\n*（空工作表）*',
    metadata: { sheetNames: ['价格', '空'] },
  })
})
