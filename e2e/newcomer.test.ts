import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import { fetchWithLocalhost } from '../common/localhost-fetch'
import type { WebViewElement } from '../common/web-view-element'
import { chinesePdf } from '../main/knowledge/import/testing-documents'
import { assembleRelease } from '../scripts/pack-release.mjs'
import { Desktop } from './support/desktop'
import { recordConsoleErrors, recordOutsideRequests } from './support/observers'
import { CONVERSATION, say } from './support/open-conversation'
import { chooseFiles } from './support/open-documents'
import { dialogControls, payIn } from './support/open-media-workbench'
import { CARD, signUpOnPracticePlatform } from './support/publishing'
import { findWindow, submitCredentials } from './support/sign-in-forms'

const NOTICE = '[data-slot=wait-notice]'
const PANEL = '[role=tabpanel]'
const TIMEOUT_MS = 60_000

test('a newcomer without a key gets from the sign-in to figures and two publish records', async () => {
  const desktop = new Desktop()
  onTestFinished(() => desktop.stop())
  await desktop.start({ width: 1366, height: 768 })
  await assembleRelease(join(desktop.folder, 'Sorvent'), '1.0.0')
  desktop.command = [join(desktop.folder, 'Sorvent/sorvent')]
  const outside = await recordOutsideRequests()
  const { page } = await desktop.open({
    PATH: desktop.pathWithoutBrowser(),
    VELMORA_SERVICE_PORT: '0',
    VELMORA_ANALYSIS_POLL_MS: '500',
    ...outside.env,
  })
  page.setDefaultTimeout(TIMEOUT_MS)
  // Without a window manager, the focus does not come back when a login window closes.
  await page.emulateFocusedPage(true)
  const errors = await recordConsoleErrors(page)

  const user = userOf(page)
  await createPracticeBrand(user)
  await askQuestions(user)
  await readDashboards(user)
  await importAndFind(user, desktop)
  await writeAndExport(user, desktop)
  await publishAndBuy(user)

  expect(errors).toEqual([])
  expect(outside.requested).toEqual([])
}, 480_000)

type User = ReturnType<typeof userOf>

function userOf(page: Page) {
  return {
    page,
    ...dialogControls(page),
    /** Polls the joined text of the matching elements. */
    textOf: (selector: string) =>
      expect.poll(() => page.$$eval(selector, all => all.map(element => element.textContent).join('\n')), {
        timeout: TIMEOUT_MS,
      }),
    /** Uses the keyboard, because most tabs are scrolled out of sight on a small screen. */
    async openTab(tab: string) {
      await page.focus(`[data-tab=${tab}]`)
      await page.keyboard.press('Enter')
      await page.waitForSelector(`[data-tab=${tab}][aria-selected=true]`)
    },
  }
}

async function createPracticeBrand({ page, press, textOf }: User) {
  await press('使用网页登录')
  await submitCredentials(await findWindow(page, '创建账户 · Sorvent'))
  await press('先试用练习品牌「禾烛」')
  await press('新建品牌', '[role=dialog] footer')
  await press('跳过引导')
  await page.waitForSelector('::-p-text(跳过引导)', { hidden: true })
  await textOf(CONVERSATION).toContain('发送「开始跟踪」')

  // At certain times of the week, the brand's default tasks would ask the questions once more.
  const statuses = await page.evaluate(async () => {
    const tasks = (await electronAPI.cron.list(location.hash.split('/')[2])).data!
    const replies = await Promise.all(
      tasks.map(({ id }) => electronAPI.cron.update(id, { status: 'paused' })),
    )
    return replies.map(({ data }) => data?.status)
  })
  expect(new Set(statuses)).toEqual(new Set(['paused']))
}

async function askQuestions({ page, press, textOf }: User) {
  await say(page, '开始跟踪')

  await press('暂不接管')
  await textOf(NOTICE).toContain('平台「练习平台」未登录')
  await press('立即接管', NOTICE)
  await textOf(NOTICE).toContain('您已接管浏览器')
  await page.waitForSelector('web-view', { visible: true })
  await page.$eval('web-view', element => {
    const view = element as WebViewElement
    view.loadURL(new URL('/login', view.getURL()).href)
  })
  await page.waitForFunction(
    () => document.querySelector<WebViewElement>('web-view')!.getTitle() === '登录 · 练习平台',
  )
  await submitCredentials(page)
  await press('交还 Agent', `${PANEL} footer`)

  await textOf(NOTICE).toMatch(/正在向 AI 平台提问，已完成 [12]\/3/)
  await textOf(CONVERSATION).toMatch(/成功: 3.*在后台自动分析/s)
  await page.waitForSelector(NOTICE, { hidden: true })
}

async function readDashboards({ page, textOf, openTab }: User) {
  await page.waitForFunction(
    async () => !Object.keys((await electronAPI.analysis.getQueue()).data!.waiting).length,
    {
      polling: 200,
    },
  )
  await openTab('emotion')
  await textOf('[aria-label=情感指数排行榜]').toContain('1禾烛100%0%0%')
  await openTab('preference')
  await textOf('[aria-label=信源引用排名]').toMatch(/都市家居周刊信源引用次数\s*3/)
  await openTab('insight')
  await textOf('section[aria-label=品牌指数总览]').toContain('1品牌提及数100%品牌提及率')
  await page.locator('[aria-label^=查看问题详情]').click()
  await textOf('[role=dialog]').toMatch(/小学生写作业用什么台灯好.*禾烛 L3/s)
  await page.keyboard.press('Escape')
  await page.waitForSelector('.motion-backdrop', { hidden: true })
}

async function importAndFind({ page, press, textOf, openTab }: User, desktop: Desktop) {
  const pdf = join(desktop.folder, '说明书.pdf')
  writeFileSync(pdf, chinesePdf([['禾烛台灯整灯保修三年。']]))
  await openTab('knowledge')
  await press('上传文件')
  await chooseFiles(desktop, page, [pdf])
  await press('开始导入')
  await page.waitForSelector('.react-pdf__Page')
  await page.waitForSelector('.motion-backdrop', { hidden: true })

  await press('返回')
  await press('搜索')
  await page.waitForSelector(`${PANEL} input:focus`)
  await page.keyboard.sendCharacter('保修三年')
  await page.locator('mark::-p-text(保修三年)').click()
  await textOf('.markdown-editor').toContain('禾烛台灯整灯保修三年。')
  await press('返回')
  await textOf(PANEL).toContain('1 个文件中有 1 个结果')
  await press('返回')
}

async function writeAndExport({ page, press, see }: User, desktop: Desktop) {
  await press('新建文档')
  await page.waitForSelector('[role=tree] input:focus')
  await page.keyboard.sendCharacter('台灯怎么选')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.markdown-editor [contenteditable=true]:focus')
  await page.keyboard.type('# 台灯怎么选')
  await page.waitForSelector('.markdown-editor h1::-p-text(台灯怎么选)')
  await page.keyboard.press('Enter')
  await page.keyboard.type('先看照度，再看频闪。')

  const exported = join(desktop.folder, 'exported.pdf')
  writeFileSync(join(desktop.folder, 'tools/zenity'), `#!/bin/sh\necho '${exported}'`)
  await press('下载')
  await page.locator('[role=menuitem]::-p-text(PDF)').click()
  await see('已导出到')
  expect(readFileSync(exported, 'latin1')).toMatch(/^%PDF-/)
}

async function publishAndBuy({ page, press, textOf, card, cashier }: User) {
  await press('发布')
  await page.locator('[role=dialog] button::-p-text(自有账号发布)').click()
  await signUpOnPracticePlatform(page)
  await press('发布', CARD)
  await press('确认并发布')
  await textOf(CARD).toContain('发布记录 (1)')
  await press('关闭', `[role=dialog]:has(${CARD})`)
  await page.waitForSelector(CARD, { hidden: true })

  await page.locator('::-p-text(进入选品)').click()
  await press('选择', card(1))
  await press('确认发布')
  await press('同意协议')
  await payIn(await cashier())
  await press('前往信源查看')

  const record = '[data-record-id]'
  await textOf(record).toMatch(/已发布台灯怎么选.*练习内容平台/)
  await textOf(record).toMatch(/台灯怎么选.*晨间消费报（练习）/)
  expect(await page.$$(record)).toHaveLength(2)
  const address = await page.$eval(`${record} a[href*="//content."]`, link => link.href)
  expect(await (await fetchWithLocalhost(address)).text()).toContain('先看照度，再看频闪。')
}
