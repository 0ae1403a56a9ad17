import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { chinesePdf, wordDocument } from '../main/knowledge/import/testing-documents'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
const slow = { timeout: 30_000 }
const ROUNDS = 10

/** Creates a brand with a logo and the files that the system's dialog returns. */
const createBrand = (page: Page, name: string) =>
  page.evaluate(async name => {
    const { data: files } = await electronAPI.dialogs.openFiles()
    const material = { logo: 'data:image/png;base64,AAAA', filePaths: files!.map(({ path }) => path) }
    return (await electronAPI.brands.create({ name, material })).data?.id
  }, name)

/** Lists what belongs to the brand, once its files are imported. Returns undefined if there is no such brand. */
async function contentsOf(page: Page, name: string) {
  const id = await page.evaluate(
    async name => (await electronAPI.brands.list()).data!.find(brand => brand.name === name)?.id,
    name,
  )
  if (!id) return
  const setup = () => page.evaluate(async id => (await electronAPI.brands.getSetup(id)).data, id)
  await expect.poll(setup, slow).toEqual({ isImporting: false, failedFiles: [] })
  const tasks = await page.evaluate(async id => (await electronAPI.cron.list(id)).data!.length, id)
  const folder = join(desktop.userDataDir, '.materials/brands', id)
  // A crash can leave a hidden temporary file behind, which nothing reads.
  const files = readdirSync(folder, { recursive: true }).map(String)
  return { tasks, files: files.filter(file => !file.includes('/.tmp-')).sort() }
}

test('a brand is whole or absent after the application has ended while it was being created', async () => {
  const service = await startTestService({ pageOrigins: [PAGE_ORIGIN] })
  const account = await service.signUp('owner')
  const tools = join(desktop.folder, 'tools')
  mkdirSync(tools)
  const pdf = chinesePdf(Array.from({ length: 50 }, (_, page) => [`第 ${page} 页`, '露营帐篷的尺寸与价格']))
  const documents = {
    '说明.md': '# 说明',
    '手册.pdf': pdf,
    '报告.docx': await wordDocument('<h1>报告</h1>'),
    '介绍.txt': '介绍',
    '价目.pdf': pdf,
  }
  const paths = Object.entries(documents).map(([name, content]) => {
    writeFileSync(join(desktop.folder, name), content)
    return join(desktop.folder, name)
  })
  writeFileSync(join(tools, 'zenity'), `#!/bin/sh\nprintf '%s\\n' '${paths.join("' '")}'`, { mode: 0o755 })
  const environment = { VELMORA_SERVICE_URL: service.url, PATH: `${tools}:${process.env.PATH}` }

  let { page, process: application, exited } = await desktop.open(environment)
  const start = Date.now()
  await createBrand(page, '完整的品牌')
  const duration = Date.now() - start
  const whole = await contentsOf(page, '完整的品牌')
  expect(whole!.files).toContain('knowledge/materials/价目.pdf')

  for (let round = 1; round <= ROUNDS; round++) {
    const name = `品牌 ${round}`
    const moment = Math.random() * duration
    createBrand(page, name).catch(() => {})
    await delay(moment)
    // A quit lets the application finish its shutdown, a crash does not.
    application.kill(round % 2 ? 'SIGTERM' : 'SIGKILL')
    await exited
    await desktop.endProcesses()
    ;({ page, process: application, exited } = await desktop.open(environment))
    expect([whole, undefined], `round ${round}, after ${moment} of ${duration} ms`).toContainEqual(
      await contentsOf(page, name),
    )
  }

  // The first analysis is still asked for when the brand is opened.
  await page.evaluate(({ accountId, access_token: token, refresh_token: refreshToken }) => {
    localStorage.setItem('velmora_onboarding_completed', 'true')
    return electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken })
  }, account)
  await page.reload()
  await page.waitForSelector('::-p-text(请进行品牌初始化分析)', slow)
  application.kill()
}, 600_000)
