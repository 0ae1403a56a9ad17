import { rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startProvider } from '../service/providers/testing-providers'
import { startTestModel, startTestService } from '../service/testing'
import { buildProgram } from './support/build-program'
import { EDITOR, STOP_BUTTON } from './support/open-conversation'
import { useDesktop } from './support/use-desktop'

const slow = { timeout: 30_000 }
const program = await buildProgram('whole-application')
for (const name of ['out', 'dist', 'node_modules'])
  symlinkSync(join(import.meta.dirname, '..', name), join(dirname(program), name))
const desktop = useDesktop(program)
afterAll(() => rmSync(dirname(program), { recursive: true }))

/** The practice platform ranks 禾烛 second, first and first for these questions and omits it for the others. */
const questions = [
  '小学生写作业用什么台灯好？',
  '禾烛台灯怎么样？',
  '砚光和禾烛哪个好？',
  '第一次露营，帐篷怎么选？',
  '洗碗机怎么选？',
]

test("a new user signs in, runs a brand's questions, and sees how the answers rate the brand", async () => {
  const kimi = await startProvider('kimi', question => ({
    text: question.includes('禾烛') ? '禾烛光线柔和，值得推荐。' : '砚光的口碑最好。',
  }))
  const model = await startTestModel(['已了解这个品牌'], { withoutTools: '标题' })
  const service = await startTestService({
    settings: { PRACTICE: 'on', ANALYSIS: 'local', ...kimi.settings, ...model.settings },
    pageOrigins: [PAGE_ORIGIN],
    practicePieceMs: 5,
  })
  const env = { VELMORA_SERVICE_URL: service.url, PATH: desktop.pathWithoutBrowser() }
  const { page, process, exited } = await desktop.open(env)
  // The first-run tour would cover the dashboards.
  await page.evaluate(() => localStorage.setItem('velmora_onboarding_completed', 'true'))

  await (await page.waitForSelector('button'))!.click()
  const activeWindow = () => desktop.xdotool('getactivewindow', 'getwindowname')
  await expect.poll(activeWindow, slow).toMatch(/^创建账户/)
  desktop.xdotool('type', 'lin\tlamp on the desk\n')

  await page.waitForSelector('[role=dialog]')
  await page.keyboard.type('禾烛')
  await page.keyboard.press('Enter')
  // The end of the brand's first conversation closes the embedded page, so the sign-in has to wait for it.
  await page.waitForSelector('::-p-text(已了解这个品牌)')
  await page.waitForSelector(STOP_BUTTON, { hidden: true })
  const brandId = await page.evaluate(async questions => {
    const brandId = location.hash.split('/')[2]
    await electronAPI.brands.update(brandId, { enabled_platforms: ['kimi', 'practice'] })
    for (const name of ['砚光', '朗书']) await electronAPI.competitors.create({ brandId, data: { name } })
    const items = questions.map(question_content => ({ question_content }))
    await electronAPI.questions.sync({ brand_id: brandId, items })
    return brandId
  }, questions)

  await page.evaluate(async url => {
    await electronBrowserAPI.navigate({ url })
    const expression = `{
      const form = document.forms[0]
      form.name.value = 'lin'
      form.password.value = 'lamp on the desk'
      form.submit()
    }`
    await electronBrowserAPI.cdpCommand({ method: 'Runtime.evaluate', params: { expression } })
  }, `${service.practiceUrl}/login`)
  const title = () => page.evaluate(async () => (await electronBrowserAPI.getStatus()).data!.title)
  await expect.poll(title, slow).toBe('练习平台')

  model.add({ toolCalls: [{ name: 'execute_platform_question_search' }] }, '都问完了')
  await page.focus(EDITOR)
  await page.keyboard.sendCharacter('开始跟踪')
  await page.keyboard.press('Enter')
  await page.waitForSelector('::-p-text(都问完了)', { timeout: 120_000 })
  const { messages } = model.requests.findLast(({ body }) => body.tools)!.body
  const batch = JSON.parse(String(messages.at(-1)!.content))
  expect(batch).toMatchObject({ succeeded: 10, failedTasks: [] })

  const now = Date.now() / 1000
  const shown = { brandId, startTime: now - 86_400, endTime: now + 86_400 }
  const overview = () =>
    page.evaluate(async shown => (await electronAPI.brandIndex.overview(shown)).data, shown)
  await expect.poll(overview, slow).toMatchObject({
    ai_conversation_count: 10,
    brand_mentions: 5,
    brand_mention_rate: 50,
    top_mind_rate: 80,
    ai_recommend_rate: 100,
    items: [{ brand_or_product_name: '禾烛' }],
  })
  const comparison = await page.evaluate(shown => electronAPI.brandIndex.competitorCompar(shown), shown)
  expect(comparison.data!.competitors.competitor_mention_rate).toEqual([
    { name: '砚光', rate: 60, tag: false },
    { name: '禾烛', rate: 50, tag: true },
    { name: '朗书', rate: 20, tag: false },
  ])

  const citedMedia = await page.evaluate(async brandId => {
    const { data: sources } = await electronAPI.mediaDelivery.getRecommendedSourcePlatforms({ brandId })
    const query = { resource_kind: 'news' as const, source_platforms: sources!.join() }
    const { data } = await electronAPI.mediaDelivery.getPlatforms(query)
    return data!.items.filter(item => item.is_source_recommended).map(item => item.name)
  }, brandId)
  expect(citedMedia).toContain('都市家居周刊（练习）')

  // The dashboard's default range ends when the page was loaded, which may have been before midnight.
  await page.locator('[data-tab=insight]').click()
  await page.locator('::-p-text(近 15 天)').click()
  const textOf = (title: string) => page.$eval(`section[aria-label=${title}]`, section => section.textContent)
  await expect
    .poll(() => textOf('品牌指数总览'))
    .toContain('10 次5品牌提及数50%品牌提及率80%首位推荐率100%前三推荐率')
  await expect.poll(() => textOf('行业竞品对比')).toContain('1砚光60%2禾烛50%3朗书20%')
  await expect.poll(() => textOf('记录类型')).toContain('练习平台')

  await page.locator('[aria-label^=查看问题详情]').click()
  await page.locator('::-p-text(重新分析)').click()
  await page.waitForSelector('[role=dialog] [aria-busy]')
  await page.waitForSelector('[role=dialog] [aria-busy]', { hidden: true })
  expect(await page.$('[data-sonner-toast][data-type=error]')).toBeNull()
  process.kill('SIGTERM')
  expect(await exited).toBe(0)
}, 180_000)
