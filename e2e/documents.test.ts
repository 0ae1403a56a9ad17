import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { chinesePdf, wordDocument } from '../main/knowledge/import/testing-documents'
import { PAGE_ORIGIN } from '../runtime/types'
import { assembleRelease } from '../scripts/pack-release.mjs'
import { openDocuments, scannedPdf } from './support/open-documents'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
let files: Awaited<ReturnType<typeof openDocuments>>
let page: Page
const problems: string[] = []

const SURFACE = '.markdown-editor:not([inert]) .ProseMirror'
const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 20_000 })
const waitForText = (text: string) => page.waitForSelector(`::-p-text(${text})`)
const click = (text: string) => page.locator(`button::-p-text(${text})`).click()
const textsOf = (selector: string) => page.$$eval(selector, all => all.map(element => element.textContent))

async function openMarkdown(name: string, content: string) {
  files.write(name, content)
  await files.open(name)
  await page.waitForSelector(`header [title="${name.replace('.md', '')}"]`)
  await page.waitForSelector(`${SURFACE} > *`)
}

async function typeAtEndOf(selector: string, text: string) {
  await page.click(`${SURFACE} ${selector}`)
  await page.keyboard.press('End')
  await page.keyboard.type(text)
}

/** Pastes HTML, or a large picture of the given opacity, at the end of the document. */
async function paste(type: string, content: string | number) {
  await typeAtEndOf('> p:last-child', '')
  await page.evaluate(
    async (type, content) => {
      const canvas = new OffscreenCanvas(3000, 1500)
      const context = canvas.getContext('2d')!
      const image = context.createImageData(canvas.width, canvas.height)
      for (let index = 0; index < image.data.length; index++)
        image.data[index] = index % 4 === 3 ? Number(content) : ((index / 9000) % 256) ^ ((index / 40) % 64)
      context.putImageData(image, 0, 0)
      const data = typeof content === 'string' ? new Blob([content], { type }) : await canvas.convertToBlob()
      await navigator.clipboard.write([new ClipboardItem({ [type]: data })])
    },
    type,
    content,
  )
  await desktop.press('ctrl+v')
}

beforeAll(async () => {
  await assembleRelease(join(desktop.folder, 'Sorvent'), '1.0.0')
  desktop.command = [join(desktop.folder, 'Sorvent/sorvent')]
  // The system's save dialog accepts the proposed name.
  const tools = join(desktop.folder, 'tools')
  mkdirSync(tools)
  const dialog = `#!/bin/sh
    for option; do case $option in --filename=*) echo "$HOME/\${option##*/}";; esac; done`
  writeFileSync(join(tools, 'zenity'), dialog, { mode: 0o755 })

  files = await openDocuments(desktop, { PATH: `${tools}:${process.env.PATH}` })
  page = files.page
  page.on('pageerror', error => problems.push(String(error)))
  page.on(
    'console',
    message => /Content Security Policy/.test(message.text()) && problems.push(message.text()),
  )
  page.on('response', response => {
    const url = response.url()
    const isLocal = url.startsWith(PAGE_ORIGIN) || /^(data:|blob:|http:\/\/(localhost|127))/.test(url)
    if (!isLocal || response.status() === 404) problems.push(url)
  })
})
afterAll(() => files?.stop())

test('typing saves the changed block and leaves the rest of the file as it was', async () => {
  const original =
    '\ufeff---\ntitle: 台灯\n\ntags: [a]\n---\n标题\n===\n\n\n\n|a|b|\n|-|-|\n|1|2|\n\n第一段 1:100:1 3~5天或7~9天[^1]\n\n[a]: https://a.cn "标题"\n\n[^1]: 脚注\n\n*   甲\n*   乙\n\n```js\nlet a\n\nlet b\n```'
  await openMarkdown('a.md', original)
  expect(await textsOf(`${SURFACE} s`)).toEqual([])
  await typeAtEndOf('> p', ' one')
  await eventually(() => files.read('a.md')).toBe(original.replace('[^1]', '[^1] one'))

  await page.keyboard.type('\nnew')
  await page.click('[data-tab=insight]')
  await eventually(() => files.read('a.md')).toBe(original.replace('[^1]', '[^1] one\n\nnew'))
})

test('a toolbar button that is pressed before a click into the text changes one block only', async () => {
  const rest = '\n\n段二\n'
  await openMarkdown('工具栏.md', `---\ntitle: 题\n---\n\n段一${rest}`)
  await page.click('[role=toolbar] [data-type=list]')
  await eventually(() => files.read('工具栏.md')).toBe(`---\ntitle: 题\n---\n\n- 段一${rest}`)
})

test('after a heading level is chosen, the typed text becomes the heading', async () => {
  await openMarkdown('标题.md', '')
  await page.click('[data-type=headings]')
  await page.click('[role=menuitem]')
  await page.keyboard.type('one')
  await eventually(() => files.read('标题.md')).toBe('# one\n')

  // The menu still takes clicks while it fades out.
  await page.click('[data-type=headings]')
  await page.click('[role=menuitem]:nth-child(2)', { count: 2 })
  await page.waitForSelector('[role=menu]', { hidden: true })
  await eventually(() => files.read('标题.md')).toBe('## one\n')

  // A click outside the open menu moves the focus there, and it stays there.
  await page.click('[data-type=headings]')
  await page.waitForSelector('[role=menu]')
  await page.click('[data-tour=composer] [contenteditable=true]')
  await page.waitForSelector('[role=menu]', { hidden: true })
  expect(await page.$('[data-tour=composer] :focus')).not.toBeNull()
})

test('after a cancelled deletion or a change of the panel, writing goes on in the text', async () => {
  await openMarkdown('续写.md', '[甲](a)\n')
  await typeAtEndOf('> p', '')
  await page.click('header [aria-label=删除]')
  await page.waitForSelector('[role=dialog]')
  await page.keyboard.press('Escape')
  await page.waitForSelector('[role=dialog]', { hidden: true })
  await page.click('[aria-label=最大化右侧面板]')
  // The settings of the link move along with it.
  const distance = () =>
    page.$$eval(`${SURFACE} a, [role=group][aria-label=链接]`, ([link, settings]) =>
      Math.abs(Math.round(settings.getBoundingClientRect().left - link.getBoundingClientRect().left)),
    )
  await eventually(distance).toBe(0)
  await page.keyboard.type(' b')
  await page.click('[aria-label=还原右侧面板]')
  await page.keyboard.type(' c')
  await eventually(() => files.read('续写.md')).toBe('[甲](a) b c\n')
})

test('no toolbar button takes a table apart or deletes a selected word', async () => {
  const table = '|甲|\n|-|\n|乙|\n\n'
  await openMarkdown('表格.md', `${table}前 **粗体** 后\n`)
  await page.click(`${SURFACE} td`)
  for (const name of ['list', 'code']) await page.click(`[role=toolbar] [data-type=${name}]`)
  await page.$eval(`${SURFACE} strong`, word => getSelection()!.selectAllChildren(word))
  await page.click('[role=toolbar] [data-type=code]')
  await eventually(() => files.read('表格.md')).toBe(`${table}前\n\n\`\`\`\n粗体\n\`\`\`\n\n后\n`)
})

test('text typed after adding a link follows the linked text', async () => {
  await openMarkdown('链接.md', '官网\n')
  await typeAtEndOf('> p', '')
  await desktop.press('ctrl+a')
  await page.click('[role=toolbar] [data-type=link]')
  await page.keyboard.type('https://a.cn\n。')
  await eventually(() => files.read('链接.md')).toBe('[官网](https://a.cn)。\n')
})

test('selected cells are copied as one table', async () => {
  await openMarkdown('价格.md', '|型号|价格|\n|-|-|\n|甲|1|\n|乙|2|\n')
  await page.click(`${SURFACE} td`)
  await desktop.press('shift+Right', 'shift+Down', 'ctrl+c')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  await eventually(copied).toBe('| 甲 | 1 |\n| - | - |\n| 乙 | 2 |')
})

test('replacing the whole document includes its front matter, and formatting it does not', async () => {
  const article = '---\ntitle: 题\n---\n\n正文\n'
  await openMarkdown('全选.md', article)
  await typeAtEndOf('> p', '')
  await desktop.press('ctrl+a', 'ctrl+x')
  await eventually(() => files.read('全选.md')).toBe('')
  await desktop.press('ctrl+v')
  await eventually(() => files.read('全选.md')).toBe(article)
  await desktop.press('ctrl+a', 'ctrl+b')
  await eventually(() => files.read('全选.md')).toBe(article.replace('正文', '**正文**'))
  await desktop.press('ctrl+a')
  await page.click('[role=toolbar] [data-type=bold]')
  await eventually(() => files.read('全选.md')).toBe(article)
  await desktop.press('ctrl+a')
  await page.keyboard.type('new')
  await eventually(() => files.read('全选.md')).toBe('new\n')
})

test('bold text next to Chinese punctuation shows as bold, and is saved as it was written', async () => {
  const original = `**优点：**适合**夜间阅读**，是**“好”**的**图：**![](${PICTURE})\n`
  await openMarkdown('bold.md', original)
  const bold = ['优点：', '夜间阅读', '“好”', '图：']
  expect(await textsOf(`${SURFACE} strong`)).toEqual(bold)
  await typeAtEndOf('> p', ' one')
  await eventually(() => files.read('bold.md')).toBe(original.replace('\n', ' one\n'))
  expect(await textsOf(`${SURFACE} strong`)).toEqual(bold)
  await page.locator('[aria-label=撤销]').click()
  await eventually(() => files.read('bold.md')).toBe(original)
})

test('sizes keep their asterisks', async () => {
  await openMarkdown('sizes.md', '30cm*20cm*10cm\n')
  await typeAtEndOf('> p', ' 5*6*7')
  await eventually(() => files.read('sizes.md')).toBe('30cm*20cm*10cm 5*6*7\n')
  expect(await textsOf(`${SURFACE} > p`)).toEqual(['30cm*20cm*10cm 5*6*7'])
})

test('line breaks stay line breaks in paragraphs and in table cells', async () => {
  await openMarkdown('breaks.md', '电话  \n地址\n\n|a|\n|-|\n|b<br>c|\n')
  expect(await textsOf(`${SURFACE} td`)).toEqual(['bc'])
  await typeAtEndOf('> p', '')
  await page.keyboard.down('Shift')
  await page.keyboard.press('Enter')
  await page.keyboard.up('Shift')
  await page.keyboard.type('one')
  await typeAtEndOf('td', '\ntwo')
  await eventually(() => files.read('breaks.md')).toBe('电话  \n地址  \none\n\n|a|\n|-|\n|b<br>c<br>two|\n')
})

test('a selection becomes a chip with the lines of the file, and a link marks its lines', async () => {
  await openMarkdown('b.md', '# 标题\n重复\n\n\n重复\n第六行\n\n\n\n第十行\n')
  await page.$eval(`${SURFACE} h1`, title => getSelection()!.selectAllChildren(title))
  const frameOf = async (selector: string) => (await (await page.waitForSelector(selector))!.boundingBox())!
  const title = await frameOf(`${SURFACE} h1`)
  // Above the first line, the button would cover the toolbar.
  expect((await frameOf('button::-p-text(添加至对话)')).y).toBeGreaterThan(title.y + title.height)
  await page.$eval(SURFACE, surface => {
    const [, , second, third] = surface.children
    getSelection()!.setBaseAndExtent(second.firstChild!, 0, third, 0)
  })
  await click('添加至对话')
  await eventually(() => textsOf('[data-tour=composer] [contenteditable=true]')).toEqual([
    expect.stringContaining('b.md#L5-6'),
  ])

  files.write('c.md', Array.from({ length: 40 }, (_, index) => `行${2 * index + 1}\n\n`).join(''))
  await files.open('c.md#L13-15')
  await eventually(() => textsOf('.velmora-ref-highlight')).toEqual(['行13', '行15'])
  await page.waitForSelector('.velmora-ref-highlight', { hidden: true })
})

test('a rewrite on disk during typing loses neither text, and a deleted document stays deleted', async () => {
  await openMarkdown('d.md', '原文\n')
  await page.click(`${SURFACE} p`)
  files.write('d.md', '智能体的版本\n')
  await typeAtEndOf('p', 'mine')
  await click('查看新版本')
  await eventually(() => textsOf(`${SURFACE} p`)).toEqual(['智能体的版本'])
  expect(files.read('d.md')).toBe('智能体的版本\n')
  await click('恢复草稿')
  await eventually(() => textsOf(`${SURFACE} p`)).toEqual(['原文mine'])

  await typeAtEndOf('p', 'x')
  await page.click('header [aria-label=删除]')
  await page.locator('[role=dialog] button::-p-text(删除)').click()
  await page.waitForSelector(SURFACE, { hidden: true })
  // Opening waits for any save that closing has started.
  await files.open('d.md')
  await waitForText('无法读取此文件')
  expect(existsSync(files.pathOf('d.md'))).toBe(false)
})

test('Markdown from outside is drawn with code and formulas, but without active content', async () => {
  const hostile = [
    '<iframe src="/index.html"></iframe>',
    '<form action="https://a.test"><input name="a"></form>',
    '<div style="position:fixed" class="fixed"></pre></div><link rel="stylesheet" href="x.css"><embed src="x">',
    '[链接](javascript:alert(1))',
    '```plantuml\na -> b\n```',
  ]
  await openMarkdown('e.md', ['```js\nconst a = 1\n```', '$$\nE = mc^2\n$$', ...hostile].join('\n\n'))
  await page.waitForFunction(() => CSS.highlights.get('code-keyword')?.size)
  await page.waitForSelector('.katex')
  const active = 'iframe, form, input, link, embed, object, .fixed, [style*=fixed], [href^=javascript]'
  expect(await textsOf(`${SURFACE} :is(${active})`)).toEqual([])

  await page.click('header [aria-label=下载]')
  await page.locator('[role=menuitem]::-p-text(Word)').click()
  await waitForText('已导出到')
  expect(readFileSync(join(desktop.folder, 'e.docx'), 'latin1')).toMatch(/^PK/)
})

test('pictures beside the document are shown and exported, and their addresses stay as written', async () => {
  files.write('图/logo.png', Buffer.from(PICTURE.split(',')[1], 'base64'))
  const pictures = '![](图/logo.png) ![](materials/图/logo.png)\n'
  await openMarkdown('f.md', `文字 ${pictures}`)
  await page.click(`${SURFACE} p`)
  await page.keyboard.press('Home')
  await page.keyboard.type('a')
  await eventually(() => files.read('f.md')).toBe(`a文字 ${pictures}`)
  await eventually(() =>
    page.$$eval(`${SURFACE} img:not(.ProseMirror-separator)`, all => all.map(img => img.naturalWidth)),
  ).toEqual([1, 1])

  files.write('g.md', '![](图/logo.png)')
  await files.open('g.md')
  await page.waitForSelector('header [title=g]')
  await page.click('header [aria-label=下载]')
  await page.locator('[role=menuitem]::-p-text(Word)').click()
  await waitForText('g.docx')
  expect(readFileSync(join(desktop.folder, 'g.docx'), 'latin1')).toMatch(/word\/media\/.+?\.png/)
})

test('a pasted table keeps the text of its merged cells in place', async () => {
  await openMarkdown('table.md', '价格\n')
  await paste(
    'text/html',
    `<table><tr><td colspan="9">2026 春季价目表</td></tr><tr><td rowspan="2">台灯</td><td>小</td><td>99</td></tr>
      <tr><td><p><span>大|特大</span></p></td><td>199</td></tr></table>`,
  )
  await eventually(() =>
    page.$$eval(`${SURFACE} tr`, all =>
      all.map(row => [...row.cells].map(cell => cell.textContent.trim()).join()),
    ),
  ).toEqual(['2026 春季价目表,,', '台灯,小,99', ',大|特大,199'])
  await eventually(() => files.read('table.md')).toMatch(/^价格\n\n\| 2026 春季价目表 \|/)
})

test('text pasted from a word processor keeps its list items and emphasis', async () => {
  await openMarkdown('word.md', '卖点\n')
  const item = (marker: string, text: string) =>
    `<p><span>${marker}<span>&nbsp;&nbsp; </span></span>${text}</p>`
  await paste(
    'text/html',
    item('l', '省电<b><span>50%</span></b>，<i>（实测）</i>。') +
      item('l', '护眼') +
      item('1.', '下单') +
      '<b><p>完</p></b><ol><li>收货</li></ol>',
  )
  await eventually(() => textsOf(`${SURFACE} :is(li, strong, em), ${SURFACE} > p`)).toEqual([
    '卖点',
    '省电50%，（实测）。',
    '50%',
    '（实测）',
    '护眼',
    '下单',
    '完',
    '收货',
  ])
  await eventually(() => files.read('word.md')).toMatch(/^1\. 收货$/m)
})

test.each([
  { kind: 'photo', opacity: 255, type: 'image/jpeg' },
  { kind: 'cut-out product', opacity: 100, type: 'image/png' },
])('a pasted $kind gets the size of a web picture', async ({ opacity, type }) => {
  const name = `picture-${opacity}.md`
  await openMarkdown(name, '图片\n')
  await paste('image/png', opacity)
  const picture = () =>
    page.$$eval(`${SURFACE} img:not(.ProseMirror-separator)`, all =>
      all.map(({ naturalWidth, naturalHeight }) => [naturalWidth, naturalHeight]),
    )
  await eventually(picture).toEqual([[1600, 800]])
  await eventually(() => files.read(name)).toContain(`](data:${type};base64,`)
  expect(files.read(name).length).toBeLessThan(800_000)
})

test('a picture pasted at the end of a long article is in sight', async () => {
  await openMarkdown('末尾.md', '行\n\n'.repeat(40))
  await paste('image/png', 255)
  const image = await page.waitForSelector(`${SURFACE} img`, { visible: true })
  await eventually(() => image!.isIntersectingViewport({ threshold: 0.9 })).toBe(true)
})

test('a long document shows its progress, and can be left while it opens', async () => {
  files.write('long.md', Array.from({ length: 30_000 }, (_, index) => `行 **${index}**\n\n`).join(''))
  await files.open('long.md')
  await page.waitForFunction(() => /正在打开文档\D+[1-9]/.test(document.body.textContent))
  await openMarkdown('h.md', '短文\n')
  expect(await textsOf(`${SURFACE} p`)).toEqual(['短文'])
})

test('PDF, DOCX, CSV and code are drawn from the release alone', async () => {
  files.write('a.pdf', chinesePdf([['第一页的文字'], ['第二页的文字']]))
  await files.open('a.pdf')
  await waitForText('第一页的文字')
  await page.click('[aria-label=下一页]')
  await waitForText('第二页的文字')
  files.write('a.pdf', chinesePdf([['改过的文字']]))
  await waitForText('改过的文字')

  files.write('a.png', Buffer.from(PICTURE.split(',')[1], 'base64'))
  await files.open('a.png')
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('img[alt="a.png"]')?.naturalWidth)

  files.write('scan.pdf', scannedPdf)
  await files.open('scan.pdf')
  await page.waitForFunction(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('.react-pdf__Page__canvas')
    const [red, green] = canvas?.getContext('2d')?.getImageData(20, 20, 1, 1).data ?? []
    return red > 190 && green < 20
  })

  files.write('a.docx', await wordDocument(`<h1>产品手册</h1><img src="${PICTURE}">`))
  await files.open('a.docx')
  await page.waitForSelector('>>> section.docx-viewer img[src^="data:"]')
  await waitForText('产品手册')

  files.write(
    'a.csv',
    `编号,名称\n${Array.from({ length: 50_000 }, (_, row) => `${row},"灯,${row}"`).join('\n')}`,
  )
  await files.open('a.csv')
  await page.waitForSelector('td')
  await page.$eval('table', table => table.parentElement!.scrollTo(0, 1e9))
  await page.waitForSelector('td[title="灯,49999"]')
  expect((await textsOf('tr')).length).toBeLessThan(100)

  files.write('a.txt', '\ufeff一\r\n二\r\n三')
  await files.open('a.txt#L9')
  await page.waitForSelector('.monaco-editor .velmora-ref-highlight')
  await page.click('.monaco-editor')
  await page.keyboard.type('!')
  await eventually(() => files.read('a.txt')).toBe('\ufeff一\r\n二\r\n三!')

  files.write('../../notes/a.json', '{"id":12345678901234567890}')
  await files.openLocal('notes/a.json')
  await page.waitForSelector('[role=dialog] .view-line:nth-child(3)')
  await waitForText('12345678901234567890')
  await waitForText('大小: 27 Bytes')

  expect(problems).toEqual([])
})
