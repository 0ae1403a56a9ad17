import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { callApi, startTestService, temporaryFolder } from '../testing'

test('an unclaimed brand is kept until the application syncs it', async () => {
  const service = await startTestService()
  const { accountId, access_token: token } = await service.signUp('lin')
  const brand = (id: string, status = 'active') => ({
    brand_id: id,
    brand_name: id,
    status,
    website_url: null,
  })
  const push = (...brands: object[]) => callApi(service, 'v1/brands/sync', { token, json: { brands } })
  const list = async () => (await callApi(service, 'v1/brands?page=1&page_size=100', { token })).data.items
  const names = async () => (await list()).map((item: any) => `${item.brand_id} ${item.status}`)

  service.putBrand(accountId, brand('found', 'pending_claim'))
  await push(brand('a'), brand('b'))
  expect(await names()).toEqual(['found pending_claim', 'a active', 'b active'])
  await push(brand('b'), brand('found'))
  expect(await names()).toEqual(['b active', 'found active'])
  await push()
  expect(await names()).toEqual([])
  expect((await push({ brand_id: 'a' })).status).toBe(400)
})

test('a long list of brands is given in pages', async () => {
  const service = await startTestService()
  const { access_token: token } = await service.signUp('lin')
  const brands = Array.from({ length: 103 }, (_, number) => ({
    brand_id: String(number),
    brand_name: `品牌 ${number}`,
    status: 'active',
    website_url: `https://${number}.example`,
    analysis_status: 'init',
  }))
  await callApi(service, 'v1/brands/sync', { token, json: { brands } })
  const list = async (query: string) => (await callApi(service, `v1/brands${query}`, { token })).data
  expect(await list('')).toEqual({ items: brands.slice(0, 20), total: 103, page: 1, page_size: 20 })
  expect(await list('?page=2&page_size=1000')).toEqual({
    items: brands.slice(100),
    total: 103,
    page: 2,
    page_size: 100,
  })
  expect(await list('?page=-1&page_size=x')).toEqual(await list(''))
})

test('platforms are active where the user has set a key, the practice site only without any', async () => {
  const dataFolder = temporaryFolder()
  const service = await startTestService({ dataFolder })
  const { access_token: token } = await service.signUp('lin')
  const platforms = async () => (await callApi(service, 'v1/ai-platforms/manifest', { token })).data.platforms
  const active = async () =>
    (await platforms()).filter((platform: any) => platform.is_active).map((platform: any) => platform.code)
  const set = (text: string) => writeFileSync(join(dataFolder, 'settings.env'), text)

  const modes = (await platforms()).map(({ code, execution_mode }: any) => [code, execution_mode])
  expect(modes).toEqual([
    ...['deepseek', 'wenxin', 'qwen', 'doubao', 'kimi', 'yuanbao'].map(code => [code, 'server_api']),
    ['practice', 'browser'],
  ])
  expect(await active()).toEqual(['practice'])
  const key = 'KIMI_URL=https://kimi.example/v1\nKIMI_MODEL=k\nKIMI_KEY=secret\n'
  set(key)
  expect(await active()).toEqual(['kimi'])
  set(`${key}PRACTICE=on`)
  expect(await active()).toEqual(['kimi', 'practice'])
  set('PRACTICE=off')
  expect(await active()).toEqual([])
})

test('updates come from the folder that is set, and from nowhere else', async () => {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'linux-x64'))
  writeFileSync(join(folder, 'linux-x64/latest.json'), '{"version":"1.9.0"}')
  const service = await startTestService({ settings: { UPDATE_FOLDER: folder } })
  const status = async (path: string) => (await fetch(`${service.url}/updates/${path}`)).status

  expect(await (await fetch(`${service.url}/updates/linux-x64/latest.json`)).json()).toEqual({
    version: '1.9.0',
  })
  expect(await status('win-x64/latest.json')).toBe(404)
  expect(await status('linux-x64/..%2F..%2Fetc%2Fpasswd')).toBe(404)
  const without = await startTestService()
  expect((await fetch(`${without.url}/updates/linux-x64/latest.json`)).status).toBe(404)
})

test('usage events and reports of failed workflows are accepted', async () => {
  const service = await startTestService()
  const { access_token: token } = await service.signUp('lin')
  const event = { type: 'track', payload: { profileId: 'p', name: 'screen_view', properties: {} } }
  expect((await callApi(service, 'track', { json: event })).status).toBe(202)
  expect((await callApi(service, 'track', { json: { type: 'other' } })).status).toBe(400)
  const report = { report_id: 'w:1:x', error: 'captcha' }
  for (const json of [report, report])
    expect((await callApi(service, 'v1/shared-workflows/w/failures', { token, json })).status).toBe(200)
  expect((await callApi(service, 'v1/shared-workflows/w/failures', { json: report })).status).toBe(401)
})
