import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { Desktop } from '../e2e/support/desktop'
import { chooseFiles, openDocuments } from '../e2e/support/open-documents'
import { median } from './support/figures'
import { report } from './support/report'

const RUNS = 5
const TEXT = '家用净水器的选购要看滤芯的寿命和售后服务。\n\n'

type Files = Awaited<ReturnType<typeof openDocuments>>

const row = (name: string) => `[data-id="knowledge/materials/${name}"]`
const press = (page: Page, label: string) => page.locator(`button[aria-label="${label}"]:enabled`).click()
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

/** The knowledge tab in the running application: the search, a tree of 5,000 files, and a large import. */
export default async function knowledgeTree() {
  const desktop = new Desktop()
  await desktop.start()
  const files = await openDocuments(desktop, { PATH: desktop.pathWithoutBrowser() })
  try {
    files.page.setDefaultTimeout(300_000)
    await fill(files, 0, 2000)
    await measureSearch(files.page)
    await fill(files, 2000, 5000)
    await measureTree(files)
    await measureImport(desktop, files.page)
  } finally {
    await desktop.stop()
    await files.stop()
  }
}

/** Writes numbered files and waits until the index has them. */
async function fill({ page, write }: Files, from: number, to: number) {
  for (let i = from; i < to; i++)
    write(`文档${String(i).padStart(4, '0')}.md`, `${TEXT.repeat(20)}编号 N${i}`)
  await press(page, '刷新目录树与索引')
  await page.waitForSelector('[data-sonner-toast][data-type=success]')
  await page.waitForSelector('[data-sonner-toast]', { hidden: true })
}

async function time(work: (run: number) => Promise<unknown>, prepare?: () => Promise<unknown>) {
  const times = []
  for (let run = 0; run < RUNS; run++) {
    await prepare?.()
    await pause(500)
    const start = performance.now()
    await work(run)
    times.push(performance.now() - start)
  }
  return median(times)
}

/** Returns the times between the window's frames while the work runs. */
async function frameTimes(page: Page, work: () => Promise<unknown>) {
  const watch = await page.evaluateHandle(() => {
    const watch = { times: [] as number[], isRunning: true }
    let last = performance.now()
    requestAnimationFrame(function onFrame() {
      watch.times.push(performance.now() - last)
      last = performance.now()
      if (watch.isRunning) requestAnimationFrame(onFrame)
    })
    return watch
  })
  await work()
  const times = await watch.evaluate(watch => Object.assign(watch, { isRunning: false }).times)
  return `median frame ${median(times)} ms, longest ${Math.round(Math.max(...times))} ms`
}

async function measureSearch(page: Page) {
  await press(page, '搜索')
  for (const [query, hits] of [
    ['N1999', '1 line'],
    ['滤芯', '1,000 lines'],
  ]) {
    const ms = await time(
      () => page.keyboard.sendCharacter(query).then(() => page.waitForSelector('mark')),
      () => press(page, '清除搜索结果'),
    )
    report(`key press to marked results over 2,000 files, ${hits}`, `${ms} ms (300 ms of it are the pause)`)
  }
  await press(page, '返回')
}

async function measureTree({ page, write }: Files) {
  const request = await time(() =>
    page.evaluate(() =>
      electronAPI.knowledge.getTree({ brandId: location.hash.split('/')[2] }).then(() => {}),
    ),
  )
  const [brand, emptyBrand] = await page.evaluate(async () => [
    location.hash,
    `#/brand/${(await electronAPI.brands.create({ name: '禾烛' })).data!.id}`,
  ])
  const open = (hash: string) => page.evaluate(hash => (location.hash = hash), hash)
  const first = await time(
    () => open(brand).then(() => page.waitForSelector(row('文档0000.md'))),
    () => open(emptyBrand).then(() => page.waitForSelector('[data-id="knowledge/content"]')),
  )
  report('5,000 files, brand switch to first tree', `${first} ms (the request alone: ${request} ms)`)

  // Opening a brand starts its folder watcher and a check of its index.
  await pause(15_000)
  const reload = await time(run => {
    write(`0-${run}.md`, TEXT)
    return page.waitForSelector(row(`0-${run}.md`))
  })
  report('file written to row shown', `${reload} ms (200 ms of it collect further changes)`)

  const redraws = await page.evaluateHandle(() => {
    const redraws = { count: 0 }
    new MutationObserver(() => redraws.count++).observe(document.querySelector('[role=tree] > div')!, {
      attributes: true,
    })
    return redraws
  })
  for (let i = 0; i < 200; i++) write(`新${i}.md`, TEXT)
  await pause(8000)
  report('200 files written at once', `the tree changed ${(await redraws.jsonValue()).count} times`)

  const scroll = (step: number) =>
    frameTimes(page, () =>
      page.$eval(
        '[role=tree]',
        async (tree, step) => {
          for (let frame = 0; frame < 200; frame++) {
            tree.scrollTop += step
            await new Promise(requestAnimationFrame)
          }
        },
        step,
      ),
    )
  report('scrolling 120 px a frame', `${await scroll(120)} (at rest: ${await scroll(0)})`)
}

async function measureImport(desktop: Desktop, page: Page) {
  mkdirSync(join(desktop.folder, 'chosen'))
  const paths = Array.from({ length: 50 }, (_, i) => join(desktop.folder, 'chosen', `${i}.md`))
  for (const path of paths) writeFileSync(path, TEXT.repeat(4_000_000 / Buffer.byteLength(TEXT)))
  await press(page, '上传文件')
  await chooseFiles(desktop, page, paths)

  const start = performance.now()
  const replies: number[] = []
  const frames = await frameTimes(page, async () => {
    await page.locator('button::-p-text(开始导入)').click()
    while (!(await page.$('[data-status=success], [data-status=failed]'))) {
      const asked = performance.now()
      await page.evaluate(() => electronAPI.platforms.list())
      replies.push(performance.now() - asked)
      await pause(100)
    }
  })
  const imported = (await page.$$('[data-status=success]')).length
  report(
    `${imported} of 50 text files with 200 MB imported in ${Math.round((performance.now() - start) / 1000)} s`,
    `${frames}`,
  )
  report(
    'a request meanwhile',
    `median ${median(replies)} ms, longest ${Math.round(Math.max(...replies))} ms`,
  )
}
