import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MS_PER_DAY } from '../common/business-day'
import { IndexAggregationService } from '../main/analysis/index-aggregation-service'
import { analysisRepositories } from '../main/analysis/repositories'
import { addAnswer } from '../main/analysis/testing'
import { insertBrand, openTestDatabase } from '../main/db/testing'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { openWorkspace } from './support/open-workspace'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
const brandId = '2c963f66-58cc-4372-a567-0e02b2c3d479'

/** Stores 40 answers on 3 days. Ten of them praise the brand and cite 25 websites each. */
async function storeAnswers() {
  const db = openTestDatabase()
  insertBrand(db, brandId, '禾烛')
  const repositories = analysisRepositories(db)
  const rival = repositories.competitorRepo.create({ brand_id: brandId, name: '砚光' }).id
  const sites = Array.from({ length: 25 }, (_, index) => `site${index}.cn`)
  for (let index = 0; index < 40; index++)
    addAnswer(db, {
      brand_id: brandId,
      question: `问题${index}`,
      question_type: 0,
      result_content: '回答',
      platform_code: index % 2 ? 'qwen' : 'kimi',
      completed_at: new Date(Date.now() - (1 + (index % 3)) * MS_PER_DAY).toISOString(),
      ...(index < 10
        ? { rankings: [[brandId, 1, 2]], channels: sites, keywords: [[brandId, 1, '护眼']] }
        : { rankings: [[rival, 1, 2]] }),
    })
  db.exec('UPDATE search_result_refs SET url_hash = ref_url')
  new IndexAggregationService(repositories).backfillIndices()
  mkdirSync(desktop.userDataDir, { recursive: true })
  await db.backup(join(desktop.userDataDir, 'velmora.db'))
}

test('the three dashboards show stored answers and can be used with the keyboard', async () => {
  await storeAnswers()
  const { page, process, exited } = await openWorkspace(
    desktop,
    await startTestService({ pageOrigins: [PAGE_ORIGIN] }),
  )
  const textsOf = (selector: string) => page.$$eval(selector, all => all.map(element => element.textContent))
  const shows = (selector: string) => expect.poll(() => textsOf(selector))
  const pressEnterOn = async (selector: string) => {
    await (await page.waitForSelector(selector))!.focus()
    await page.keyboard.press('Enter')
  }

  await page.locator('[data-tab=insight]').click()
  await shows('section[aria-label=品牌指数总览]').toEqual([
    expect.stringContaining('40 次10品牌提及数25%品牌提及率'),
  ])
  await pressEnterOn('::-p-aria([name="品牌提及数"][role="button"])')
  await shows('table td').toEqual(['--', '--', '--', '--', '--', '3', '3', '4'])
  expect(await page.$('::-p-aria([name="品牌指标趋势图"][role="table"])')).not.toBeNull()

  const lineColors = () =>
    page.$$eval('[data-slot=trend-line]', lines => lines.map(line => getComputedStyle(line).stroke))
  await expect.poll(lineColors).toEqual(['rgb(0, 87, 255)'])
  await page.evaluate(() => document.documentElement.classList.add('dark'))
  expect(await lineColors()).toEqual(['rgb(77, 139, 255)'])

  /** Points at the right end of the last mark in a chart. */
  const tooltipAt = async (marks: string) => {
    const mark = (await page.$$(marks)).at(-1)!
    await mark.scrollIntoView()
    return expect.poll(async () => {
      const { x, y, width, height } = (await mark.boundingBox())!
      await page.mouse.move(x + width - 2, y + height / 2, { steps: 2 })
      return textsOf('[role=img] [role=tooltip]')
    })
  }
  await (await tooltipAt('[data-slot=trend-line]')).toEqual([expect.stringMatching(/^\d+月 \d+禾烛4$/)])

  await pressEnterOn('[aria-label^=查看问题详情]')
  for (const count of [10, 20, 25]) {
    await shows('[role=dialog] aside li').toHaveLength(count)
    await page.$eval('[role=dialog] aside li:last-child', last => last.scrollIntoView())
  }
  await page.keyboard.press('Escape')
  await shows(':focus').toEqual([expect.stringMatching(/^问题\d推荐类/)])

  await page.locator('[data-tab=emotion]').click()
  await expect.poll(lineColors).toHaveLength(2)
  await (await tooltipAt('[aria-label=各平台情感分布对比] [data-slot=share-bar]')).toEqual([
    '通义千问正面100%中性0%负面0%',
  ])
  await shows('[aria-label=情感关键词云] [role=img] span').toEqual(['护眼'])
  await shows('[aria-label=情感回答] [aria-busy] li').toHaveLength(5)
  await pressEnterOn('::-p-aria([name="负面 ↕"])')
  await shows('[aria-label=情感指数排行榜] text.fill-primary tspan').toEqual(['1', '禾烛'])
  await page.locator('[aria-label=平台]').click()
  await page.locator('::-p-aria([name="Kimi"][role="option"])').click()
  await expect.poll(lineColors).toEqual(['rgb(113, 199, 135)', 'rgb(246, 62, 58)'])

  // The list takes every click until it has faded out.
  await page.waitForFunction(() => getComputedStyle(document.body).pointerEvents !== 'none')
  await page.locator('[data-tab=preference]').click()
  await shows('[aria-label=信源分布] [role=img] span').toContain('site0.cn')
  // The empty form closes under the pointer, and the click still reaches the website.
  await page.locator('[data-testid=publish-tracking-panel] ::-p-text(添加)').click()
  await page.waitForSelector('[aria-label=文章链接]:focus')
  await page.locator('[aria-label=信源引用排名] li button').click()
  await shows('[role=dialog] li').toContainEqual(expect.stringContaining('参考 10 · 引用 10'))

  process.kill('SIGTERM')
  expect(await exited).toBe(0)
})
