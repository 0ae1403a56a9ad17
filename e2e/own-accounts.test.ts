import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { computeDocId } from '../common/doc-id'
import { readKnowledgePath } from '../common/knowledge-path'
import { fetchWithLocalhost } from '../common/localhost-fetch'
import { assembleRelease } from '../scripts/pack-release.mjs'
import { openDocuments } from './support/open-documents'
import { CARD, signUpOnPracticePlatform, writeJpeg } from './support/publishing'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
const interrupted = useDesktop()

test('a running post outlives its dialog, holds back closing, and is remembered after a crash', async () => {
  const files = await openDocuments(interrupted)
  onTestFinished(() => files.stop())
  const { page, service } = files
  const click = (text: string) => page.locator(`button:enabled::-p-text(${text})`).click()
  files.write('台灯.md', '# 台灯怎么选\n\n先看照度。\n')
  await files.open('台灯.md')
  await page.waitForSelector('::-p-text(先看照度)')
  await page.locator('header button::-p-text(发布)').click()
  await click('自有账号发布')
  await signUpOnPracticePlatform(page)
  service.misbehave('POST /api/articles', { delayMs: 60_000 })
  await page.locator(`${CARD} ::-p-aria(发布)`).click()
  await click('确认并发布')

  await page.waitForSelector(`${CARD} .animate-spin`)
  await page.keyboard.press('Escape')
  await click('自有账号发布')
  await page.waitForSelector(`${CARD} .animate-spin`)
  expect(await page.$(`${CARD} ::-p-aria([name="发布"][role="button"])`)).toBeNull()

  await interrupted.press('alt+F4')
  await click('继续等待')
  files.process.kill('SIGKILL')
  await files.exited
  await expect.poll(() => interrupted.processes()).toEqual([])
  const next = await interrupted.open({ VELMORA_SERVICE_URL: service.url })
  await next.page.waitForSelector('::-p-text(《台灯怎么选》可能已经发布到练习内容平台)')
  await next.page.locator('button::-p-text(知道了)').click()
  const listed = () =>
    next.page.evaluate(async () => (await electronAPI.platformPublish.listUnfinished()).data)
  await expect.poll(listed).toEqual([])
})

test('a packed release crops covers, signs up on the practice platform and publishes there', async () => {
  await assembleRelease(join(desktop.folder, 'Sorvent'), '1.0.0')
  desktop.command = [join(desktop.folder, 'Sorvent/sorvent')]
  const files = await openDocuments(desktop)
  onTestFinished(() => files.stop())
  const { page } = files
  const click = (text: string, area = '[role=dialog]') =>
    page.locator(`${area} button::-p-text(${text})`).click()

  files.write('台灯.md', '# 台灯怎么选\n\n先看照度。\n\n![台灯](灯.jpg)\n')
  await writeJpeg(page, files.pathOf('灯.jpg'), 600, 300, 'orange')
  await files.open('台灯.md')
  await page.waitForSelector('::-p-text(先看照度)')
  await click('发布', 'header')
  await click('自有账号发布')

  await page.waitForSelector('button:enabled::-p-text(上传封面)')
  const pictures = [
    await writeJpeg(page, join(desktop.folder, 'a.jpg'), 1000, 1000, 'red'),
    await writeJpeg(page, join(desktop.folder, 'b.jpg'), 2000, 1000, 'green'),
    await writeJpeg(page, join(desktop.folder, 'c.jpg'), 450, 300, 'blue'),
  ]
  await (await page.$('[role=dialog] input[type=file]'))!.uploadFile(...pictures)
  await page.waitForSelector('img[alt=封面图预览]')
  await page.hover('[aria-label=拖拽移动裁剪区域]')
  await page.mouse.down()
  await page.mouse.move(600, 5, { steps: 5 })
  await page.mouse.up()
  for (const number of [1, 2, 3]) {
    await page.locator('button:enabled::-p-text(确认上传)').click({ count: 2 })
    await page.waitForSelector(`img[alt="封面 ${number}"]`)
  }
  const cache = files.pathOf(`../.publish-images/${computeDocId(readKnowledgePath('materials/台灯.md'))}`)
  const covers = readdirSync(cache).map(name => readFileSync(join(cache, name)))
  expect(covers.map(png => `${png.readUInt32BE(16)}x${png.readUInt32BE(20)}`)).toEqual([
    '1000x666',
    '1500x1000',
    '450x300',
  ])
  // The frame was dragged beyond the top edge, where the picture is pure red.
  const topRed = await page.$eval('img[alt="封面 1"]', image => {
    const context = new OffscreenCanvas(1, 1).getContext('2d')!
    context.drawImage(image, 0, 0)
    return context.getImageData(0, 0, 1, 1).data[0]
  })
  expect(topRed).toBeGreaterThan(245)

  await signUpOnPracticePlatform(page)

  await page.locator(`${CARD} ::-p-aria(发布)`).click()
  await click('确认并发布')
  await click('"发布记录 (1)"', CARD)
  await page.waitForSelector('[role=dialog] ::-p-text(已发布)')
  const [record] = await page.evaluate(async () => {
    const [{ id: brandId }] = (await electronAPI.brands.list()).data!
    return (await electronAPI.articlePublishes.listByBrand({ brandId })).data!.items
  })
  const article = await (await fetchWithLocalhost(record.publish_url!)).text()
  expect(article).toMatch(/<h1>台灯怎么选<\/h1>.*(\.png".*){3}先看照度.*\/pictures\/\w+\.jpg/s)
}, 180_000)
