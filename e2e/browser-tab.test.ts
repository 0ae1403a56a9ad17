import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()

test('the page opens in its tab, explains a failed load, and recovers after a crash', async () => {
  const site = createServer((_, response) =>
    response
      .setHeader('content-type', 'text/html')
      .end(
        '<title>site</title><textarea autofocus oninput="onbeforeunload = event => event.preventDefault()"></textarea>',
      ),
  )
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  const { port } = site.address() as AddressInfo
  const service = await startTestService({ pageOrigins: [PAGE_ORIGIN] })
  const account = await service.signUp('owner')
  const { page, process, exited } = await desktop.open({ VELMORA_SERVICE_URL: service.url })
  await page.evaluate(async ({ accountId, access_token: token, refresh_token: refreshToken }) => {
    localStorage.setItem('velmora_onboarding_completed', 'true')
    await electronAPI.auth.setSessionCredentials({ accountId, token, refreshToken })
    await electronAPI.brands.create({ name: '栗野露营' })
  }, account)
  await page.reload()

  const go = async (address: string) => {
    const field = await page.waitForSelector('[role=toolbar] input')
    await field!.click({ count: 3 })
    await page.keyboard.type(address)
    await page.keyboard.press('Enter')
  }
  const shown = (text: string) =>
    page.waitForFunction(text => document.body.textContent.includes(text), {}, text)
  const place = () =>
    page.$eval('web-view', view => {
      const { left, width } = view.getBoundingClientRect()
      const area = document.querySelector('[role=tabpanel]')!.getBoundingClientRect()
      return left >= area.left && left + width <= area.right ? 'in its tab' : 'out of sight'
    })
  await page.locator('[role=tab][aria-selected=true]').click()
  await page.keyboard.press('End')
  await shown('内置浏览器')
  expect(await place()).toBe('out of sight')
  await go(`http://127.0.0.1:${port}/`)
  await shown('Agent 控制')
  expect(await place()).toBe('in its tab')

  await go('http://127.0.0.1:1/')
  await shown('页面加载失败')
  const retry = await page.waitForSelector('::-p-text(重试)')
  await retry!.click()
  await page.waitForFunction(() => !document.body.textContent.includes('页面加载失败'))
  await shown('页面加载失败')

  await page.evaluate(() => void electronBrowserAPI.cdpCommand({ method: 'Page.crash' }))
  await shown('内置浏览器')
  await go(`http://127.0.0.1:${port}/`)
  await shown('Agent 控制')
  expect((await page.evaluate(() => electronBrowserAPI.getStatus())).data).toMatchObject({
    state: 'agent_control',
    title: 'site',
  })

  // The page follows its tab when the panel is maximised, and lives on behind other tabs.
  const inPage = async (expression: string) => {
    const request = { method: 'Runtime.evaluate', params: { expression } }
    const { data } = await page.evaluate(request => electronBrowserAPI.cdpCommand(request), request)
    return (data as { result: { value: unknown } }).result.value
  }
  const viewWidth = () => page.$eval('web-view', view => view.getBoundingClientRect().width)
  await inPage('window.mark = 1')
  await page.click('[aria-label=最大化右侧面板]')
  await expect.poll(viewWidth).toBeGreaterThan(900)
  await page.click('[aria-label=还原右侧面板]')
  // The arrow keys move between the tabs even while the page is under the agent's control.
  await page.focus('[data-tab=browser]')
  await page.keyboard.press('ArrowLeft')
  await expect.poll(place).toBe('out of sight')
  await page.keyboard.press('ArrowRight')
  await expect.poll(place).toBe('in its tab')
  expect([await viewWidth(), await inPage('window.mark')]).toEqual([498, 1])

  // Escape answers the question about a draft; it doesn't hand the page back.
  const state = async () => (await page.evaluate(() => electronBrowserAPI.getStatus())).data!.state
  await page.click('::-p-text(接管控制)')
  await expect.poll(state).toBe('user_control')
  await page.waitForSelector('web-view:focus')
  await page.keyboard.type('a draft')
  const enterAddressAgain = async () => {
    await page.keyboard.press('F6')
    expect(await page.evaluate(() => document.activeElement!.ariaLabel)).toBe('网址输入')
    await page.keyboard.press('Enter')
  }
  for (const leave of [
    () => page.keyboard.press('F5'),
    () => page.click('[aria-label=刷新]'),
    enterAddressAgain,
  ]) {
    await leave()
    await page.waitForSelector('::-p-aria(留在网页)')
    await page.keyboard.press('Escape')
    await page.waitForSelector('web-view:focus')
  }
  await expect.poll(state).toBe('user_control')

  await page.click('::-p-text(交还 Agent)')
  await expect.poll(state).toBe('agent_control')
  expect(await inPage('document.querySelector("textarea").value')).toBe('a draft')

  process.kill('SIGTERM')
  expect(await exited).toBe(0)
  site.close()
})
