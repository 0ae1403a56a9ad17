import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { Brand } from '../../common/schemas/brands'
import { startWindowPages, type WindowHandlers, type WindowPage } from '../../e2e/support/window-page'
import { PAGE_ORIGIN } from '../../runtime/types'
import { type RunningService, startService } from '../../service'

const dir = mkdtempSync(join(tmpdir(), 'start-'))
let service: RunningService
let windows: Awaited<ReturnType<typeof startWindowPages>>
beforeAll(async () => {
  service = await startService({ dataFolder: dir, pageOrigins: [PAGE_ORIGIN] })
  process.env.VELMORA_SERVICE_URL = service.url
  windows = await startWindowPages()
})
afterAll(async () => {
  await windows?.stop()
  await service?.stop()
  rmSync(dir, { recursive: true })
})

const [newer, older, found] = ['2c963f66', '1b4e28ba', 'f47ac10b'].map(
  start => `${start}-58cc-4372-a567-0e02b2c3d479`,
)
const brandOf = (fields: Partial<Brand>) => ({ name: '栗野露营', status: 'active', ...fields }) as Brand

/** The main process's side, for a signed-in user. */
let accountId: string
let brands: Brand[]
let events: [name: string, properties?: Record<string, unknown>][]
let handlers: WindowHandlers
let window: WindowPage
beforeEach(async () => {
  const account = await service.signUp(`person-${Date.now()}`)
  accountId = account.accountId
  brands = []
  events = []
  handlers = {
    'auth:getAccessToken': () => account.access_token,
    'auth:getRefreshToken': () => account.refresh_token,
    'tracking:track': ({ name, properties }) => void events.push([name, properties]),
    'tracking:identify': () => {},
    'workspace-store:read': () => ({}),
    'workspace-store:write': () => {},
    'unsent-input:read': () => null,
    'unsent-input:write': () => {},
    'brands:list': () => brands,
    'brands:get': ({ id }) => brands.find(brand => brand.id === id)!,
    'updates:getStatus': () => ({ status: 'idle' }),
    'brands:getLogo': () => null,
    'brands:create': vi.fn(fields => {
      brands.push(brandOf({ id: fields.id ?? newer, name: fields.name }))
      return brands[0]
    }),
    'brands:getSetup': () => ({ isImporting: false, failedFiles: [] }),
  }
})
afterEach(() => window.close())

const open = async () => {
  window = await windows.open({ serviceUrl: service.url }, handlers)
}
/** The computer may be busy with other tests. */
const timeout = 15_000
const eventually = (check: () => unknown) => vi.waitFor(check, timeout)
const shown = (text: string) =>
  window.page.waitForFunction(text => document.body.textContent.includes(text), { timeout }, text)
const at = (brandId: string) =>
  eventually(async () => expect(await window.page.evaluate(() => location.hash)).toBe(`#/brand/${brandId}`))
const dialogs = () =>
  window.page.$$eval('[role=dialog]', found => found.map(dialog => dialog.querySelector('h2')!.textContent))
const press = async (label: string) =>
  (await window.page.$(`::-p-xpath(//*[@role="dialog"]//button[normalize-space()="${label}"])`))!.click()
const sent = (prefix: string) => events.filter(([name]) => name.startsWith(prefix)).map(([name]) => name)

test.each([
  ['the one that was open last', () => ({ workspaces: {}, lastActiveBrandId: older }), older],
  ['the newest when that one is gone', () => ({ workspaces: {}, lastActiveBrandId: found }), newer],
  ['the newest when nobody can tell', () => Promise.reject(new Error('EIO')), newer],
])('a user with brands lands on %s', async (_, read, brandId) => {
  brands = [brandOf({ id: newer }), brandOf({ id: older })]
  handlers['workspace-store:read'] = read
  await open()
  await at(brandId)
  await shown('栗野露营')
  // The notifications know which brand the workspace has open, even though it is loaded later.
  const change = { id: 'r1', orderId: 'o1', orderNo: '1', articleTitle: '帐篷怎么选', mediaName: '晨读' }
  await window.send('media-delivery:status-changed', [
    { ...change, brandId, oldStatus: 'processing', newStatus: 'published' },
  ])
  await shown('查看文章')
})

const diagnosed = {
  brand_id: found,
  brand_name: '栗野露营',
  status: 'pending_claim',
  website_url: 'https://www.liye.example/home',
}

test('a brand diagnosed on the web site is offered until the user postpones it, and is imported with its id', async () => {
  service.putBrand(accountId, diagnosed)
  await open()
  await shown('我们找到了您在官网诊断过的品牌「栗野露营」')
  expect(sent('brand_claim')).toEqual(['brand_claim_detected', 'brand_claim_dialog_shown'])
  expect(events.find(([name]) => name === 'brand_claim_detected')![1]).toMatchObject({
    domain: 'www.liye.example',
  })
  await press('稍后再说')
  await window.page.reload()
  await shown('开始管理你的品牌')
  expect(await dialogs()).toEqual([])

  await window.page.evaluate(() => localStorage.clear())
  await window.page.reload()
  await shown('发现您的品牌')
  await press('创建品牌')
  await at(found)
  expect(handlers['brands:create']).toHaveBeenCalledWith(
    expect.objectContaining({ id: found, source: 'server_claim', website_urls: [diagnosed.website_url] }),
    expect.anything(),
  )
  await shown('正在初始化品牌空间')
})

test.each([
  ['has no web site', () => service.putBrand(accountId, { ...diagnosed, website_url: ' ' })],
  [
    'is one of several',
    () => [found, older].forEach(brand_id => service.putBrand(accountId, { ...diagnosed, brand_id })),
  ],
  ['never comes', () => service.misbehave('GET /api/v1/brands', { delayMs: 60_000, times: 1 })],
])('a new brand is offered when the one on the service %s', async (_, prepare) => {
  prepare()
  await open()
  await shown('上传品牌资料')
  expect(await dialogs()).toEqual(['新建品牌'])
  expect(await window.page.$$('[data-sonner-toast]')).toEqual([])
})

test('a brand gets everything that was entered, and waits to be opened if the dialog was closed', async () => {
  let create = () => {}
  const { 'brands:create': handler } = handlers
  handlers['brands:create'] = vi.fn(async (fields, event) => {
    await new Promise<void>(resolve => {
      create = resolve
    })
    return handler!(fields, event)
  })
  const identify = vi.fn()
  Object.assign(handlers, {
    'tracking:identify': identify,
    'auth:deduplicatedRefreshAccessToken': () => 'renewed',
    'auth:setSessionCredentials': () => {},
  })
  await open()
  await shown('上传品牌资料')
  await window.page.keyboard.type('栗野露营')
  // A session refresh in the meantime does not disturb the form.
  await window.send('agent:app-event', { type: 'LLMAuthError', code: 401, message: 'Unauthorized' })
  await eventually(() => expect(identify).toHaveBeenCalledTimes(2))
  const logo = await window.page.$<'input'>('[role=dialog] input[type=file]' as 'input')
  await logo!.uploadFile('package.json')
  await shown('无法显示这张图片')
  await logo!.uploadFile('ui/kit/platform-logos/kimi.png')
  await window.page.waitForSelector('[role=dialog] img[src^=data]')
  const links = (await window.page.$('[aria-label=输入网页或社交链接]'))!
  await links.evaluate(input => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text', 'a.example, b.example a.example,错的')
    input.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await shown('请输入有效的网页链接')
  expect(await links.evaluate(input => (input as HTMLInputElement).value)).toBe('错的')

  // An invalid link blocks the creation. A valid link counts even without pressing Enter.
  await press('新建品牌')
  expect(handlers['brands:create']).not.toHaveBeenCalled()
  await links.click({ count: 3 })
  await window.page.keyboard.type('c.example')
  await press('新建品牌')
  await shown('创建中...')
  await window.page.click('[data-dialog-close]')
  await eventually(async () => expect(await dialogs()).toEqual([]))
  create()
  await shown('品牌「栗野露营」已创建')
  expect(await window.page.evaluate(() => location.hash)).not.toContain('brand')
  await window.page.click('::-p-text(打开)')
  await at(newer)
  expect(handlers['brands:create']).toHaveBeenCalledWith(
    expect.objectContaining({
      name: '栗野露营',
      website_urls: ['https://a.example', 'https://b.example', 'https://c.example'],
      material: { logo: expect.stringMatching(/^data:image\/png;base64,/), filePaths: [] },
    }),
    expect.anything(),
  )
})
