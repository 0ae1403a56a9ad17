import { once } from 'node:events'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readKnowledgePath } from '../common/knowledge-path'
import { chinesePdf, wordDocument } from '../main/knowledge/import/testing-documents'
import { chooseFiles, openDocuments, scannedPdf } from './support/open-documents'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
let files: Awaited<ReturnType<typeof openDocuments>>
let page: Page

const row = (id: string) => `[role=treeitem][data-id="knowledge/${id}"]`
const waitForText = (text: string) => page.waitForSelector(`::-p-text(${text})`, { visible: true })
const press = (name: string) => page.locator(`::-p-aria(${name}[role="button"])`).click()
const textsOf = (selector: string) => page.$$eval(selector, all => all.map(element => element.textContent))
const waitForDocument = (title: string) => page.waitForSelector(`header [title="${title}"]`)
/** The backdrop outlasts the dialog and takes clicks while it fades. */
const waitForNoDialog = () => page.waitForSelector('.motion-backdrop', { hidden: true })
const list = (folder: string) => readdirSync(files.pathOf(folder)).sort()

async function chooseInMenu(id: string, entry: string) {
  await page.locator(row(id)).click({ button: 'right' })
  await page.locator(`[role=menuitem]::-p-text(${entry})`).click()
}

/** Moves the display's own pointer onto a row. */
async function pointAt(id: string) {
  const position = await (await page.waitForSelector(row(id)))!.evaluate(element => {
    const { left, top } = element.getBoundingClientRect()
    return [screenX + left + 90, screenY + outerHeight - innerHeight + top + 14].map(value =>
      String(Math.round(value * devicePixelRatio)),
    )
  })
  desktop.xdotool('mousemove', ...position)
}

async function dragOver(id: string, targetId: string) {
  await pointAt(id)
  await page.waitForSelector(`${row(id)}:hover`)
  desktop.xdotool('mousedown', '1')
  await pointAt(targetId)
  await page.waitForSelector('[data-slot=drag-preview]')
}
const drop = () => desktop.xdotool('mouseup', '1')

async function importFiles(contents: Record<string, string | Buffer>) {
  const paths = Object.entries(contents).map(([name, content]) => {
    const path = join(desktop.folder, 'chosen', name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    return path
  })
  await press('上传文件')
  await chooseFiles(desktop, page, paths)
  await press('开始导入')
}

beforeAll(async () => {
  files = await openDocuments(desktop, { PATH: desktop.pathWithoutBrowser() })
  page = files.page
})
afterAll(() => files?.stop())

test('a new brand shows its system folders, and a document named in its row opens', async () => {
  await page.waitForSelector(row('content'))
  expect((await textsOf('[role=treeitem]')).join()).toBe(
    '原始物料与素材,品牌画像,竞品分析,产品信息,经验与案例,分析报告,GEO 内容',
  )
  // The row of the first attempt closes under the pointer, and the menu still opens for the folder that was pressed.
  await press('新建文档')
  await page.waitForSelector('[role=tree] input:focus')
  await chooseInMenu('materials', '新建文档')
  await page.waitForSelector('[role=tree] input:focus')
  await page.keyboard.type('周报')
  await page.keyboard.press('Enter')
  await waitForDocument('周报')
  expect(files.read('周报.md')).toBe('')
  await press('返回')
  await page.waitForSelector(`[role=tree]:focus ${row('materials/周报.md')}[aria-selected=true]`)
})

test('the keyboard reaches the menu and renames', async () => {
  await desktop.press('shift+F10')
  await page.waitForSelector('[role=menu]:focus-within')
  await desktop.press('End')
  await page.waitForSelector('[role=menuitem]:focus::-p-text(删除)')
  await desktop.press('Up')
  await page.waitForSelector('[role=menuitem]:focus::-p-text(重命名)')
  await desktop.press('Return')
  await page.waitForSelector('[role=tree] input:focus')
  await desktop.press('a', 'Return')
  await page.waitForSelector(`[role=tree]:focus ${row('materials/a.md')}[aria-selected=true]`)
  expect(list('')).toEqual(['a.md'])
})

test('a double click opens a document without pressing its toolbar, whose buttons keep text and pictures', async () => {
  const listButton = '.markdown-editor:not([inert]) [data-type=list]'
  files.write('a.md', '正文\n\n![图](a.png)\n')
  await page.locator(row('materials/a.md')).click()
  await (await page.waitForSelector(listButton))!.hover()
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  expect(await page.$('.markdown-editor li')).toBeNull()

  await page.click(listButton)
  await desktop.press('ctrl+End')
  await page.click('[data-type=quote]')
  await expect.poll(() => files.read('a.md')).toBe('- 正文\n\n> ![图](a.png)\n')
  await press('返回')
})

test('a file dragged onto a folder that holds its name is kept, copied or overwritten as chosen', async () => {
  const texts = () => Object.fromEntries(list('稿').map(name => [name, files.read(`稿/${name}`)]))
  async function moveAndChoose(choice: string) {
    await dragOver('materials/a.md', 'materials/稿')
    await page.waitForSelector(row('materials/稿/a.md'))
    drop()
    await press(choice)
    await waitForNoDialog()
  }
  files.write('稿/a.md', '旧的')
  files.write('a.md', '第一次')
  await page.waitForSelector(`${row('materials/稿')}[aria-expanded=false]`)

  await moveAndChoose('取消')
  expect([files.read('a.md'), texts()]).toEqual(['第一次', { 'a.md': '旧的' }])
  await moveAndChoose('保留两者')
  expect(texts()).toEqual({ 'a.md': '旧的', 'a_copy.md': '第一次' })

  await page.waitForSelector(row('materials/a.md'), { hidden: true })
  files.write('a.md', '第二次')
  await moveAndChoose('覆盖旧节点')
  expect(texts()).toEqual({ 'a.md': '第二次', 'a_copy.md': '第一次' })
  expect(list('')).toEqual(['稿'])
})

test('deleting a folder removes its files from disk and index, and spares a sibling that begins alike', async () => {
  const indexed = (id: string) =>
    page.evaluate(
      async filePath => {
        const brandId = location.hash.split('/')[2]
        return (await electronAPI.knowledge.getByPath({ brandId, filePath })).data?.status === 'active'
      },
      readKnowledgePath(`materials/${id}`),
    )
  files.write('稿件/b.md', '留下')
  await page.waitForSelector(row('materials/稿件'))
  await expect.poll(() => Promise.all(['稿/a.md', '稿件/b.md'].map(indexed))).toEqual([true, true])
  await chooseInMenu('materials/稿', '删除')
  await press('确认删除')
  await page.waitForSelector(row('materials/稿'), { hidden: true })
  await waitForNoDialog()
  expect(list('')).toEqual(['稿件'])
  expect(await Promise.all(['稿/a.md', '稿件/b.md'].map(indexed))).toEqual([false, true])
})

test('a batch reports each file and opens its folder; one PDF opens itself and joins the chat as its companion', async () => {
  const pdf = chinesePdf([['这份说明书介绍反渗透滤芯的更换方法。']])
  await page.click(row('materials/稿件'))
  await page.click(row('materials/稿件'))
  await importFiles({
    '笔记.md': '# 笔记',
    '话术.txt': '话术',
    '门店.docx': await wordDocument('<p>每年更换一次滤芯。</p>'),
    '扫描/手册.pdf': scannedPdf,
    '手册.pdf': pdf,
  })
  await waitForText('导入完成：4 个成功，1 个失败')
  const statuses = await page.$$eval('[role=dialog] li', rows => rows.map(row => row.dataset.status))
  expect(statuses).toEqual(['success', 'success', 'success', 'failed', 'success'])
  await expect.poll(() => textsOf('[data-sonner-toast]')).toEqual(['目前暂不支持扫描件'])
  await page.waitForSelector(row('materials/稿件/手册.pdf'))
  await page.locator('[role=dialog] footer button').click()
  await waitForNoDialog()

  await importFiles({ '报告.pdf': pdf })
  await waitForDocument('报告')
  await page.waitForSelector('.react-pdf__Page')
  await waitForNoDialog()
  await press('返回')
  await page.waitForSelector(row('materials/稿件/_parsed_报告.pdf.md'))
  await chooseInMenu('materials/稿件/报告.pdf', '添加至对话')
  await page.waitForSelector('[data-tour=composer] ::-p-text(_parsed_报告.pdf)')
})

test('closing the dialog cancels a page import, and a finished one opens as a document', async ({
  onTestFinished,
}) => {
  const site = createServer((request, response) => {
    if (request.url === '/slow') site.emit('slow', response)
    else
      response.setHeader('Content-Type', 'text/html; charset=utf-8').end('<main><p>网页上的正文</p></main>')
  })
  onTestFinished(() => site.close().closeAllConnections())
  await once(site.listen(0, '127.0.0.1'), 'listening')
  async function importPage(path: string) {
    await press('上传文件')
    await page.locator('[role=dialog] [role=tab]::-p-text(导入网页)').click()
    await page.type(
      '[role=dialog] input',
      `http://127.0.0.1:${(site.address() as AddressInfo).port}${path}\n`,
    )
  }
  const before = list('稿件')

  const [[response]] = await Promise.all([once(site, 'slow'), importPage('/slow')])
  await Promise.all([once(response, 'close'), press('取消')])
  await waitForNoDialog()

  await importPage('/article')
  await waitForText('网页上的正文')
  await waitForNoDialog()
  expect(list('稿件').filter(name => !before.includes(name))).toEqual([expect.stringContaining('article')])
  await press('返回')
})

test('a found line opens marked, back returns to the results, and an endless pattern does not block the next search', async () => {
  async function search(query: string) {
    await press('清除搜索结果')
    await page.keyboard.type(query)
  }
  files.write(
    '50% #1.md',
    `${'开头的段落。\n\n'.repeat(80)}${'很长的铺垫，'.repeat(20)}目标在这里\n\n${'a'.repeat(60)}!`,
  )
  await press('搜索')
  await search('目标')
  await page.locator('mark::-p-text(目标)').click()
  const marked = await page.waitForSelector('.velmora-ref-highlight')
  expect(await marked!.evaluate(line => line.textContent)).toContain('目标在这里')
  await expect.poll(() => marked!.isIntersectingViewport()).toBe(true)
  await page.waitForSelector('.velmora-ref-highlight', { hidden: true })
  await press('返回')
  await waitForText('1 个文件中有 1 个结果')

  await page.click('[aria-label^=正则表达式]')
  await search('(a+)+$')
  await waitForText('系统检索异常，请稍后重试')
  await search('目.在')
  await page.waitForSelector('mark::-p-text(目标在)')
  await press('返回')
})
