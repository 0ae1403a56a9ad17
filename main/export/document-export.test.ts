import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import mammoth from 'mammoth'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { Application } from '../../runtime/types'
import { buildThreads } from '../knowledge/testing'
import { createDocumentExport } from './document-export'
import { markdownToHtml } from './markdown-to-html'

const LOGO = readFileSync('ui/kit/platform-logos/kimi.png')
let folder: string
let knowledgeDir: string

beforeAll(async () => {
  folder = await buildThreads('main/export/print-page-thread.ts', 'main/export/docx-thread.ts')
  knowledgeDir = join(folder, '.materials/brands/brand/knowledge')
  mkdirSync(join(knowledgeDir, 'materials'), { recursive: true })
  for (const path of ['materials/标志.png', '../private.png']) writeFileSync(join(knowledgeDir, path), LOGO)
})
afterAll(() => rmSync(folder, { recursive: true }))

const start = (printToPdf: Application['printToPdf']) =>
  createDocumentExport({ userDataDir: folder, programDir: folder, printToPdf })
const request = (format: 'pdf' | 'docx', markdown = '正文') =>
  ({ markdown, format, fileName: 'a.b.MD', brandId: 'brand', title: '标题' }) as const
const cancel = async () => null

test.each([
  ['![](materials/标志.png)', `<img src="data:image/png;base64,${LOGO.toString('base64')}" alt="">`],
  ['![](materials/missing.png)', '<img src="materials/missing.png" alt="">'],
  ['![](https://a.cn/a.png)', '<img src="https://a.cn/a.png" alt="">'],
  ['![](../private.png)', '<img src="" alt="">'],
  ['![](%2E%2E/private.png)', '<img src="" alt="">'],
  ['![](/etc/a.png) ![](//a.cn/a.png)', '<img src="" alt=""> <img src="" alt="">'],
  ['![](file:///etc/a.png)', '<img alt="" src="">'],
  ['`src="../private.png"`', '<code>src="../private.png"</code>'],
  ['**优点：**光线柔和', '<strong>优点：</strong>光线柔和'],
  ['**优点：**适合**夜间阅读**', '<strong>优点：</strong>适合<strong>夜间阅读</strong>'],
  ['这是**“禾烛”**的**`L1`**型', '这是<strong>“禾烛”</strong>的<strong><code>L1</code></strong>型'],
  ['**优点： **光线', '<strong>优点： </strong>光线'],
  ['`**优点：**光线`', '<code>**优点：**光线</code>'],
  ['3~5天或7~9天', '3~5天或7~9天'],
  ['见https://a.cn/x，**好**。', '见<a href="https://a.cn/x">https://a.cn/x</a>，<strong>好</strong>。'],
  ['官网https://a.cn/x是新的', '官网<a href="https://a.cn/x">https://a.cn/x</a>是新的'],
  ['https://a.cn/咖啡，好', '<a href="https://a.cn/%E5%92%96%E5%95%A1">https://a.cn/咖啡</a>，好'],
  [
    '[甲](https://www.a.cn/b，c) `www.a.cn，`',
    '<a href="https://www.a.cn/b%EF%BC%8Cc">甲</a> <code>www.a.cn，</code>',
  ],
  ['30cm*20cm*10 `2*3*4` *5*元', '30cm*20cm*10 <code>2*3*4</code> <em>5</em>元'],
  ['a*b*c和*a*b', 'a*b*c和<em>a</em>b'],
  ['电话\n**地址\n邮编**', '电话<br>\n<strong>地址<br>\n邮编</strong>'],
  ['a<script>alert(1)</script><b onclick="x()">b</b>', 'a<b>b</b>'],
])('%s becomes safe HTML', (markdown, html) => {
  expect(markdownToHtml(markdown, knowledgeDir)).toBe(`<p>${html}</p>`)
})

test('a Word file holds the text, the table and the pictures that can be read', async () => {
  const path = join(folder, 'out.docx')
  const ask = vi.fn(async () => ({ path, isEmptied: false }))
  const pictures = `![](materials/标志.png) ![](missing.png) ![](file:///C:/clip.png) ![](${join(knowledgeDir, '../private.png')})`
  const tasks = '- [x] 定稿\n- [ ] 发布'
  const markdown = `---\ntitle: 净水器\n---\n|型号|\n|-|\n|A1|\n\n${tasks}\n\n${pictures}\n\n    a\n    b\n\n> 甲\n>\n> 乙\n\n*结尾\n末行*`
  const result = await start(vi.fn()).executeDocumentExport(request('docx', markdown), ask)

  const filters = [{ name: 'Word', extensions: ['docx'] }]
  expect(ask).toHaveBeenCalledWith({ name: 'a.b.docx', filters, content: expect.any(Promise) })
  expect(result).toMatchObject({ canceled: false, filePath: path, byteSize: readFileSync(path).length })
  const { value: html } = await mammoth.convertToHtml({ path })
  expect(html).toMatch(
    /^<h1>净水器<\/h1><table>.*A1.*<\/table><ul><li>☑ 定稿<\/li><li>☐ 发布<\/li><\/ul>.*<p>a<\/p><p>b\s*<\/p><p>甲<\/p><p>乙<\/p><p><em>结尾<br \/>末行<\/em><\/p>$/,
  )
  expect(html.match(/<img/g)).toHaveLength(1)
  expect(readFileSync(path).includes('<dc:creator>Sorvent</dc:creator>')).toBe(true)
})

test('a table cell of a Word file keeps its formatted text in one paragraph, aligned as its column', async () => {
  const path = join(folder, 'table.docx')
  const markdown = '|型号|价格|\n|-|-:|\n|甲<br>乙|含 `税` **99** [元](https://a.cn/?a&b) 起|\n\n---'
  await start(vi.fn()).executeDocumentExport(request('docx', markdown), async () => ({
    path,
    isEmptied: false,
  }))

  const { value: html } = await mammoth.convertToHtml({ path })
  expect(html).toContain('<td><p>甲<br />乙</p></td>')
  expect(html).toContain(
    '<td><p>含 税 <strong>99</strong> <a href="https://a.cn/?a&amp;b">元</a> 起</p></td>',
  )
  const xml = readFileSync(path, 'utf8')
  expect(xml.match(/<w:jc w:val="right"\/>/g)).toHaveLength(2)
  expect(xml.match(/<w:tblGrid>/g)).toHaveLength(1)
  expect(xml).toMatch(/<w:u w:val="single"\/>\s*<\/w:rPr>\s*<w:t xml:space="preserve">\u00a0+</)
})

/** Returns the sizes of a Word file's page and of its text area in twips, of which an inch has 1440. */
function pageOf(xml: string) {
  const [width, height, top, bottom, left, right] = [
    ...['w', 'h'].map(name => new RegExp(`<w:pgSz[^>]* w:${name}="(\\d+)"`)),
    ...['top', 'bottom', 'left', 'right'].map(name => new RegExp(`<w:pgMar[^>]* w:${name}="(\\d+)"`)),
  ].map(pattern => Number(pattern.exec(xml)?.[1]))
  return { width, height, textWidth: width - left - right, textHeight: height - top - bottom }
}

// In twips, a price takes about 990, a Chinese character 220, the margins of a cell 200, and its borders a little.
test.each([
  { texts: [...Array(5).fill('¥12,309.00'), '禾烛'], widths: [...Array(5).fill(1200), 650] },
  { texts: ['自营旗舰店'], widths: [1310] },
])('in a Word file, $texts stay whole beside a long text and empty cells', async ({ texts, widths }) => {
  const path = join(folder, 'widths.docx')
  const row = (cells: string[]) => `|${cells.join('|')}|\n`
  const cells = [...texts, '适合三口之家。'.repeat(20)]
  const markdown = row(cells.map(() => '-')).repeat(2) + row(cells) + row(cells.map(() => ''))
  await start(vi.fn()).executeDocumentExport(request('docx', markdown), async () => ({
    path,
    isEmptied: false,
  }))
  const xml = readFileSync(path, 'utf8')
  const columns = [...xml.matchAll(/<w:gridCol w:w="(\d+)"/g)].map(([, width]) => Number(width))
  for (const [i, width] of widths.entries()) expect(columns[i]).toBeGreaterThan(width)
  expect(columns.reduce((sum, width) => sum + width, 0)).toBeLessThan(pageOf(xml).textWidth + 10)
})

test('a Word file is valid and complete where the converter alone would drop text or write invalid XML', async () => {
  const path = join(folder, 'list.docx')
  writeFileSync(
    join(knowledgeDir, 'a.gif'),
    Buffer.from('R0lGODlhAQABAAAAACwAAAAAAQABAAACAkQBADs=', 'base64'),
  )
  const markdown =
    '1. [对比](https://a.cn/?a&reg_id=1)\n   |型号|\n   |-|\n   |A1|\n\n   续文\n2. [ ] 按\x01<kbd>回车</kbd>键\n\n   <details><summary>甲</summary>乙<table><tr><td>丙</table></details>\n\n![](a.gif)\n\n## <a name="b"/>标题\n\n> 正文'
  await start(vi.fn()).executeDocumentExport(request('docx', markdown), async () => ({
    path,
    isEmptied: false,
  }))

  const { value: html } = await mammoth.convertToHtml({ path })
  expect(html).toMatch(
    /^<ol><li><a href="https:\/\/a\.cn\/\?a&amp;reg_id=1">对比<\/a><\/li><\/ol><table>.*A1.*<\/table><p>续文<\/p><ol><li>☐ 按回车键<\/li><\/ol><p>甲<\/p><p>乙<\/p><table>.*丙.*<\/table><p><img src="data:image\/gif.*<h2>标题<\/h2><p>正文<\/p>$/,
  )
  const xml = readFileSync(path, 'utf8')
  expect(xml).toContain('<w:start w:val="2"/>')
  expect(xml).toContain('<Default Extension="gif" ContentType="image/gif"/>')
})

test('a Word file has A4 pages, declares its language, fits a tall picture on a page, and leaves out and counts the pictures that never arrive', async () => {
  const site = createServer((request, reply) => {
    if (request.url === '/logo') reply.setHeader('Content-Type', 'image/jpg').end(LOGO)
    if (request.url === '/gone') reply.writeHead(404).end()
  })
  await once(site.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void site.close().closeAllConnections())
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const path = join(folder, 'pictures.docx')
  const tall = '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="3000"/>'
  writeFileSync(join(knowledgeDir, 'tall.svg'), tall)
  const missing = `[![](${address}/gone)](https://a.cn) ![](${address}/never) **![设置 > 通用](gone.png)**`
  const markdown = `![](${address}/logo) ${missing} ![](tall.svg) 正文`
  const result = await start(vi.fn()).executeDocumentExport(request('docx', markdown), async () => ({
    path,
    isEmptied: false,
  }))

  expect(result).toMatchObject({ missingPictures: 3 })
  const html = (await mammoth.convertToHtml({ path })).value
  expect(html.match(/<img/g)).toHaveLength(2)
  expect(html.replace(/<.*?>/g, '').trim()).toBe('正文')
  const xml = readFileSync(path, 'utf8')
  expect(xml).toContain('w:eastAsia="zh-CN"')
  expect(xml).not.toContain('rIdundefined')
  expect(xml).toContain('<Default Extension="jpg" ContentType="image/jpeg"/>')
  const { width, height, textHeight } = pageOf(xml)
  expect([width, height].map(twips => Math.round((twips / 1440) * 25.4))).toEqual([210, 297])
  // The size of a picture is in units of 1/635 twip.
  const extents = Array.from(xml.matchAll(/<wp:extent cx="(\d+)" cy="(\d+)"/g), ([, ...size]) =>
    size.map(Number),
  )
  const [pictureWidth, pictureHeight] = extents.at(-1)!.map(length => length / 635)
  expect(pictureHeight / pictureWidth).toBeCloseTo(30)
  expect(pictureHeight).toBeLessThan(textHeight - 300)
  expect(pictureHeight).toBeGreaterThan(textHeight * 0.9)
})

test('PDFs print one after the other while a Word export passes them, and quitting ends them', async () => {
  const signals: AbortSignal[] = []
  let finishPrint = () => {}
  const exports = start((_, signal) => {
    signals.push(signal!)
    return new Promise(
      resolve => (finishPrint = () => resolve({ pdf: new Uint8Array(1), missingPictures: 0 })),
    )
  })
  const pdfs = [1, 2, 3].map(() =>
    exports.executeDocumentExport(request('pdf'), cancel).catch(error => error.code),
  )
  await expect.poll(() => signals.length).toBe(1)
  expect(await exports.executeDocumentExport(request('docx', ''), cancel)).toMatchObject({ canceled: true })
  expect(signals).toHaveLength(1)
  finishPrint()
  await expect.poll(() => signals.length).toBe(2)
  exports.destroyAll()
  const outcomes = await Promise.all(pdfs)
  expect(outcomes.map(outcome => outcome.canceled ?? outcome).sort()).toEqual(['aborted', 'aborted', true])
  expect(signals.map(signal => signal.aborted)).toEqual([false, true])
})

test.each([
  [false, '文件写入失败', true],
  [true, '文件写入失败。如果该位置原来有同名文件，它已不存在', false],
])('a failed write tells what became of the older file (emptied: %s)', async (isEmptied, message, isKept) => {
  const path = join(folder, 'older.pdf')
  writeFileSync(path, isEmptied ? '' : 'older')
  // The file system refuses this as content, after the path has been chosen.
  const unwritable = { length: 1 } as Uint8Array
  const printed = { pdf: unwritable, missingPictures: 0 }
  const exporting = start(async () => printed).executeDocumentExport(request('pdf'), async () => ({
    path,
    isEmptied,
  }))
  await expect(exporting).rejects.toMatchObject({ code: 'io_error', message })
  expect(existsSync(path) && readFileSync(path, 'utf8') === 'older').toBe(isKept)
})
