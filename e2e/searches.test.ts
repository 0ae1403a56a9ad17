import { existsSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PlatformSearchResult } from '../common/platform-search'
import type { BrandQuestionSearchReply } from '../main/search/brand-question-search'
import { buildProgram } from './support/build-program'
import { useDesktop } from './support/use-desktop'

const root = join(import.meta.dirname, '..')
const program = await buildProgram('searches')
symlinkSync(join(root, 'node_modules'), join(dirname(program), 'node_modules'))
const desktop = useDesktop(program)
let application: Awaited<ReturnType<typeof desktop.open>>

beforeAll(async () => {
  application = await desktop.open({ BUILT_PROGRAM: join(root, 'out/main') })
})
afterAll(() => rmSync(dirname(program), { recursive: true }))

const ask = async <Result>(channel: string, ...args: unknown[]) => {
  const invoke = (channel: string, args: unknown[]) => host.invoke(channel, args)
  const { data, error } = (await application.page.evaluate(invoke, channel, args)) as any
  if (error) throw Object.assign(new Error(error.message), error)
  return data as Result
}

/** Signs in on the page like a user once automation requests it. Returns the reason given for the request. */
async function signIn() {
  const { page } = application
  const reason = await page.evaluate(() => takeoverReason)
  await ask('host', 'takeover')
  const hasTitle = (title: string) =>
    expect
      .poll(async () => (await ask<{ title: string }>('host', 'getStatus')).title, { timeout: 10_000 })
      .toBe(title)
  await page.mouse.click(950, 28)
  await hasTitle('登录 · 练习平台')
  await ask('host', 'agentWait', 'load')
  await page.mouse.click(500, 366)
  await page.keyboard.type('lin')
  await page.mouse.click(500, 448)
  await page.keyboard.type('lamp on the desk')
  await page.keyboard.press('Enter')
  await hasTitle('练习平台')
  await ask('host', 'release')
  return reason
}

test('the user signs in, then every question is answered with its sources until a captcha blocks the page', async () => {
  const questions = ['练习验证码：帐篷怎么选？', '禾烛台灯怎么样？']
  const batch = ask<BrandQuestionSearchReply>('ask everything', 'lamp', questions)
  expect(await signIn()).toBe('平台「练习平台」未登录，请接管浏览器完成登录后交还控制权')

  const { succeeded, failedTasks } = await batch
  expect(succeeded).toBe(1)
  expect(failedTasks).toMatchObject([
    { questionContent: questions[0], error: expect.stringMatching(/^检测到验证码/) },
  ])
  const [picture] = failedTasks[0].screenshot_path!.split('/').slice(-1)
  const accounts = join(desktop.userDataDir, 'accounts')
  expect(existsSync(join(accounts, readdirSync(accounts)[0], 'brands/lamp/screenshots', picture))).toBe(true)

  const [answer] = await ask<{ result_content: string }[]>(
    'select',
    'SELECT result_content FROM search_results',
  )
  expect(answer.result_content).toMatch(/^从公开的测评[\s\S]+贵一截。看重夜间舒适度，禾烛值得考虑。$/)
  const references = 'SELECT ref_title, ref_published_at FROM search_result_refs ORDER BY rowid'
  expect(await ask('select', references)).toEqual([
    { ref_title: '禾烛台灯用了半年，说说真实感受', ref_published_at: '2026-08-03' },
    { ref_title: '家长实测：6 款台灯用一学期', ref_published_at: '2026-07-08' },
    { ref_title: '拆了三盏台灯，看看频闪从哪里来', ref_published_at: '2026-08-14' },
  ])
})

test('a single question is not retried when the platform blocks it', async () => {
  const { error, errorCode } = await ask<PlatformSearchResult>('search', {
    platformCode: 'practice',
    brandId: 'lamp',
    query: '练习限流',
  })
  expect([errorCode, error]).toEqual(['WORKFLOW_EXECUTION_FAILED', expect.stringMatching(/^检测到平台限流/)])
})

declare global {
  /** A global of the test program's page. */
  var takeoverReason: Promise<string>
}
