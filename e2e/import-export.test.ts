import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { chinesePdf, wordDocument } from '../main/knowledge/import/testing-documents'
import { PAGE_ORIGIN } from '../runtime/types'
import { assembleRelease } from '../scripts/pack-release.mjs'
import { type RunningService, startService } from '../service'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
let application: Awaited<ReturnType<typeof desktop.open>>
let service: RunningService
let page: Page
let brandId: string
let origin: string
const requested: string[] = []

const pages: Record<string, () => string> = {
  '/first': () => '<script>location.replace("/final")</script>过渡页',
  '/final': () => `<title>最终页</title><nav>菜单</nav><main></main><script>
    fetch('/never')
    setTimeout(() => document.querySelector('main').innerHTML =
      '<h2>价格</h2><table><tr><th>型号</th></tr><tr><td>A1</td></tr></table>', 1000)</script>`,
  '/framed': () => `<p></p><iframe src="${origin.replace('127.0.0.1', 'localhost')}/text"></iframe><script>
    new Worker('/worker')
    fetch('/text').then(reply => reply.text()).then(text => document.querySelector('p').append(text))</script>`,
  '/broken': () => '<script>onload = () => setTimeout(() => location = "http://127.0.0.1:1/")</script>跳转',
  '/links': () => '<a href="text">下一页</a><img src="/a.png"><img src="data:," data-src="/b.png">',
  '/gone': () => '<h1>404 Not Found</h1>',
  '/text': () => '后来加载的文字',
}
const site = createServer((request, response) => {
  requested.push(request.url!)
  if (request.url!.startsWith('/never')) return
  const type = request.url === '/worker' ? 'text/javascript' : 'text/html; charset=utf-8'
  if (request.url === '/gone') response.statusCode = 404
  response.setHeader('Content-Type', type).end(pages[request.url!]?.())
})

const inFolder = (name: string) => join(desktop.folder, name)
const inMaterials = (name = '') =>
  join(desktop.userDataDir, '.materials/brands', brandId, 'knowledge/materials', name)

// The application runs from a release outside the repository, where no package is within reach.
beforeAll(async () => {
  await assembleRelease(inFolder('Sorvent'), '1.0.0')
  desktop.command = [inFolder('Sorvent/sorvent')]
  await once(site.listen(0, '127.0.0.1'), 'listening')
  origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`

  // The system's save dialog: it accepts the proposed name, or stays open for "wait.pdf".
  mkdirSync(inFolder('tools'))
  const dialog = `#!/bin/sh
    for option; do case $option in --filename=*) name=\${option##*/};; esac; done
    [ "$name" = wait.pdf ] && echo $$ > "$HOME/dialog.pid" && exec sleep 600
    echo "$HOME/$name"`
  writeFileSync(inFolder('tools/zenity'), dialog, { mode: 0o755 })

  service = await startService({ dataFolder: inFolder('service'), pageOrigins: [PAGE_ORIGIN] })
  const account = await service.signUp('owner')
  application = await desktop.open({
    VELMORA_SERVICE_URL: service.url,
    PATH: `${inFolder('tools')}:${process.env.PATH}`,
  })
  page = application.page
  brandId = await page.evaluate(async ({ accountId, access_token: token, refresh_token: refreshToken }) => {
    await electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken })
    return (await electronAPI.brands.create({ name: '净泉' })).data!.id
  }, account)
  await page.reload()
  await page.waitForSelector('web-view')
})
afterAll(() => {
  site.close().closeAllConnections()
  return service?.stop()
})

/** Drops the files onto the window and imports them. */
async function importFiles(...files: string[]) {
  const drop = await page.evaluateHandle(() => ({
    paths: new Promise<string[]>(resolve => {
      // An element of our own, since a drop is lost when the screen replaces its target meanwhile.
      const target = document.body.appendChild(document.createElement('div'))
      target.style.cssText = 'position: fixed; inset: 0; z-index: 9999; pointer-events: auto'
      target.ondragover = event => event.preventDefault()
      target.ondrop = ({ dataTransfer }) => {
        resolve(Promise.all([...dataTransfer!.files].map(electronAPI.localfiles.getPathFromDrag)))
        target.remove()
      }
    }),
  }))
  const session = await page.createCDPSession()
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', {
      type,
      x: 5,
      y: 300,
      data: { items: [], files, dragOperationsMask: 1 },
    })
  const batch = await drop.evaluate(
    async ({ paths }, brandId) => electronAPI.knowledge.importBatch({ brandId, filePaths: await paths }),
    brandId,
  )
  expect(batch.data?.failedTasks).toEqual([])
}

const search = async (query: string) =>
  (await page.evaluate(input => electronAPI.knowledge.search(input), { brandId, query })).data?.map(
    hit => hit.title,
  )
const importUrl = (path: string) =>
  page.evaluate(input => electronAPI.knowledge.importUrl(input), {
    brandId,
    url: origin + path,
    requestId: path,
  })
const exportDocument = (fileName: string, format: 'pdf' | 'docx', markdown: string) =>
  page.evaluate(input => electronAPI.dialogs.exportDocument(input), { brandId, fileName, format, markdown })

test('a Chinese PDF and a Word document are imported and found', async () => {
  writeFileSync(inFolder('a.pdf'), chinesePdf([['这份说明书介绍反渗透滤芯的更换方法。']]))
  writeFileSync(inFolder('b.docx'), await wordDocument('<p>每年更换一次反渗透滤芯。</p>'))
  await importFiles(inFolder('a.pdf'), inFolder('b.docx'))
  expect((await search('反渗透'))?.sort()).toEqual(['_parsed_a.pdf', '_parsed_b.docx'])
})

test('pages are saved as they end up, each with its own text', async () => {
  const [replaced, framed] = await Promise.all([importUrl('/first'), importUrl('/framed')])
  const textOf = ({ data }: typeof framed) => readFileSync(inMaterials(data!.id.split('/').at(-1)!), 'utf8')
  expect(replaced.data).toMatchObject({ item_type: 'url', title: '最终页', source_url: `${origin}/first` })
  expect(textOf(replaced)).toMatch(/^## 价格\n\n\| 型号 *\|\n\| --- \|\n\| A1 *\|$/)
  expect(textOf(framed)).toBe('后来加载的文字')
  expect(await search('后来加载')).toHaveLength(1)
  expect((await importUrl('/broken')).error?.message).toMatch(/^无法打开该网页：ERR_/)
  expect((await importUrl('/gone')).error?.details).toEqual({ type: 'page_unreachable' })
  expect(textOf(await importUrl('/links'))).toBe(
    `[下一页](${origin}/text)![](${origin}/a.png)![](${origin}/b.png)`,
  )
})

test('cancelling during the load leaves no file and no view', async () => {
  const before = readdirSync(inMaterials())
  const importing = importUrl('/never-loaded')
  await expect.poll(() => requested).toContain('/never-loaded')
  expect(await page.$$('web-view')).toHaveLength(2)
  await page.evaluate(() => electronAPI.knowledge.cancelImportUrl({ requestId: '/never-loaded' }))
  expect((await importing).error?.code).toBe('aborted')
  await expect.poll(async () => (await page.$$('web-view')).length).toBe(1)
  expect(readdirSync(inMaterials())).toEqual(before)
})

test('a document exports to a PDF and a Word file whose text can be read back', async () => {
  writeFileSync(inMaterials('logo.png'), readFileSync('ui/kit/platform-logos/kimi.png'))
  const table = `|价格|水效等级|说明|\n|-|-|-|\n|1299.00|一级|${'每年更换一次滤芯'.repeat(20)}|`
  const markdown = `# 长效净水方案\n\n${table}\n\n![](materials/logo.png)\n\n<script>不该出现</script>`
  await Promise.all([exportDocument('c.md', 'pdf', markdown), exportDocument('c.md', 'docx', markdown)])
  const pdf = readFileSync(inFolder('c.pdf'), 'latin1')
  expect(pdf).toMatch(/\/MediaBox \[0 0 59[45][.\d]* 84[12]/)
  expect(pdf).toContain('/Subtype /Image')

  await importFiles(inFolder('c.pdf'), inFolder('c.docx'))
  for (const query of ['长效净水方案 水效等级', '1299.00'])
    expect((await search(query))?.sort()).toEqual(['_parsed_c.docx', '_parsed_c.pdf'])
  expect(await search('不该出现')).toEqual([])
})

test('quitting during exports leaves no process', async () => {
  exportDocument('wait.md', 'pdf', '等待').catch(() => {})
  const dialogId = () =>
    existsSync(inFolder('dialog.pid')) ? readFileSync(inFolder('dialog.pid'), 'utf8').trim() : ''
  await expect.poll(dialogId).not.toBe('')
  exportDocument('long.md', 'pdf', '很长的文档。\n\n'.repeat(20_000)).catch(() => {})
  application.process.kill('SIGTERM')
  expect(await application.exited).toBe(0)
  await expect.poll(() => desktop.processes()).toEqual([])
  // A process that has ended but is not reaped yet has an empty command line.
  await expect.poll(() => existsSync(`/proc/${dialogId()}`) && desktop.commandOf(dialogId())).toBeFalsy()
})
