import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { Desktop } from '../e2e/support/desktop'
import { openDocuments } from '../e2e/support/open-documents'
import { CARD, signUpOnPracticePlatform, writeJpeg } from '../e2e/support/publishing'
import { PublishMcpClient } from '../main/publishing/publish-mcp-client'
import { MCP_SERVER_ENTRY } from '../main/publishing/publish-server'
import { fastest, median } from './support/figures'
import { report } from './support/report'

const PICTURES = 20
const PICTURE_BYTES = 2 * 1024 * 1024

const press = (page: Page, text: string, area = '[role=dialog]') =>
  page.locator(`${area} button::-p-text(${text})`).click()

/** The publishing server's start, a large article from press to result, and the crop of a large picture. */
export default async function publishArticle() {
  await measureServerStart()
  const desktop = new Desktop()
  await desktop.start()
  const files = await openDocuments(desktop)
  const { page } = files
  try {
    const names = Array.from({ length: PICTURES }, (_, index) => `${index}.png`)
    for (const name of names) files.write(name, randomBytes(PICTURE_BYTES))
    files.write('a.md', `# 标题\n\n正文\n\n${names.map(name => `![](${name})`).join('\n\n')}`)
    await files.open('a.md')
    await page.waitForSelector('::-p-text(正文)')
    await press(page, '发布', 'header')
    await press(page, '自有账号发布')
    await signUpOnPracticePlatform(page)

    await page.locator(`${CARD} ::-p-aria(发布)`).click()
    await press(page, '确认并发布')
    const start = performance.now()
    await page.waitForSelector('::-p-text(发布成功)')
    report(`${PICTURES} pictures of 2 MB, press to result`, `${(performance.now() - start).toFixed(0)} ms`)

    // The frame fills a picture of exactly 3:2 and cannot move, so a slightly taller one is measured too.
    for (const height of [4000, 4500])
      await measureDrag(
        page,
        await writeJpeg(page, join(desktop.folder, `${height}.jpg`), 6000, height, 'red'),
        height,
      )
  } finally {
    await desktop.stop()
    await files.stop()
  }
}

async function measureServerStart() {
  const times = []
  for (let run = 0; run < 5; run++) {
    const client = new PublishMcpClient(join(import.meta.dirname, '..', MCP_SERVER_ENTRY))
    const start = performance.now()
    await client.callTool('list_platforms', {})
    times.push(performance.now() - start)
    await client.stop()
  }
  const bare = fastest(() => spawnSync(process.execPath, ['-e', '']))
  report(
    'start of the server to its first reply',
    `${median(times)} ms (an empty Node process: ${bare.toFixed(0)} ms)`,
  )
}

async function measureDrag(page: Page, picture: string, height: number) {
  await (await page.$('[role=dialog] input[type=file]'))!.uploadFile(picture)
  await page.waitForSelector('img[alt=封面图预览]')
  await page.hover('[aria-label=拖拽移动裁剪区域]')
  await page.mouse.down()
  const frames = await page.evaluateHandle(() => {
    const times: number[] = []
    const record = (time: number) => times.push(time) < 1000 && requestAnimationFrame(record)
    requestAnimationFrame(record)
    return times
  })
  for (let step = 0; step < 180; step++) await page.mouse.move(600, 420 + 20 * Math.sin(step / 10))
  const times = await frames.jsonValue()
  await page.mouse.up()
  await press(page, '取消')
  const gaps = times.slice(1).map((time, index) => time - times[index])
  const perSecond = (1000 * gaps.length) / (times.at(-1)! - times[0])
  report(
    `drag over 6000 × ${height}`,
    `${perSecond.toFixed(0)} frames a second, longest frame ${Math.max(...gaps).toFixed(0)} ms`,
  )
}
