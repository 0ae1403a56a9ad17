import { appendFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseHTML } from 'linkedom'
import { expect, test } from 'vitest'
import { isPrivate } from '../../common/testing'
import { CITED, PROVIDER_KEY, startProvider } from '../providers/testing-providers'
import {
  callApi,
  startPlatform,
  startTestService,
  temporaryFolder,
  visibleText,
  writeServiceSettings,
} from '../testing'

async function openDashboard(settings: Record<string, string>) {
  const dataFolder = temporaryFolder()
  writeServiceSettings(dataFolder, settings)
  const service = await startTestService({ dataFolder })
  const account = { name: 'lin', password: 'lamp on the desk' }
  const { access_token: token } = await service.signUp(account.name, account.password)
  const logIn = async () => {
    const form = { method: 'POST', body: new URLSearchParams(account) }
    const { headers } = await fetch(`${service.url}/dashboard/login`, { ...form, redirect: 'manual' })
    return headers.get('set-cookie')!.split(';')[0]
  }
  const cookie = await logIn()
  const visit = async (path = '', form?: Record<string, string>, headers = { cookie }) => {
    const init = form && { method: 'POST', body: new URLSearchParams(form) }
    const source = await (await fetch(`${service.url}/dashboard${path}`, { ...init, headers })).text()
    const textOf = (selector: string) => parseHTML(source).document.querySelector(selector)?.textContent
    return { source, textOf }
  }
  const active = async () => {
    const { platforms } = (await callApi(service, 'v1/ai-platforms/manifest', { token })).data
    return platforms.flatMap(({ code, is_active }: any) => (is_active ? code : []))
  }
  return { service, token, logIn, visit, active, file: join(dataFolder, 'settings.env') }
}

test('a key is tried, stored, used at once and never shown again; a refused one is not stored', async () => {
  const { url } = await startProvider('qwen')
  const { service, token, visit, active, file } = await openDashboard({ QWEN_URL: url })

  const refused = await visit('/keys/qwen', { key: 'sk-wrong' })
  expect(refused.textOf('#qwen .error')).toContain('拒绝了这个密钥，没有保存')
  expect(refused.textOf('#kimi .error')).toBeUndefined()
  expect(refused.source + readFileSync(file, 'utf8')).not.toContain('sk-wrong')
  expect(await active()).toEqual(['practice'])

  const saved = await visit('/keys/qwen', { key: ` ${PROVIDER_KEY}\n` })
  expect(saved.textOf('#qwen .chip')).toBe('已验证')
  expect(saved.textOf('.uses')?.match(/使用「通义千问」的密钥付费/g)).toHaveLength(2)
  expect(saved.source).not.toContain(PROVIDER_KEY)
  expect(isPrivate(file)).toBe(true)
  expect(await active()).toEqual(['qwen'])

  await visit('/keys/qwen', { key: 'sk-wrong' })
  const search = await callApi(service, 'v1/ai-search/qwen/chat', { token, json: { query: '台灯？' } })
  expect(search.data.sources).toMatchObject(CITED)

  await visit('/keys/qwen/remove', {})
  expect(readFileSync(file, 'utf8')).not.toContain(PROVIDER_KEY)
  expect(await active()).toEqual(['practice'])
})

test('a key that cannot be tried is stored, and its row says so until a later check', async () => {
  let isOnline = false
  const url = await startPlatform((_, response) =>
    isOnline ? response.writeHead(402).end('{"message":"No balance"}') : response.destroy(),
  )
  const { visit, active, file } = await openDashboard({ KIMI_URL: url })
  await visit('/keys/kimi', { key: 'sk-offline' })
  expect((await visit()).textOf('#kimi .outcome')).toMatch(/已保存，但没能验证：无法连接/)
  expect(await active()).toEqual(['kimi'])
  isOnline = true
  expect((await visit('/keys/kimi/check', {})).textOf('#kimi .outcome')).toContain('No balance')
  appendFileSync(file, "\nKIMI_OPTIONS='{'\n")
  expect((await visit()).textOf('#kimi .outcome')).toContain('KIMI_OPTIONS 不是有效的 JSON')
})

test('only a signed-in user can change a key, and nothing but the key', async () => {
  const { service, token, logIn, visit, file } = await openDashboard({ KIMI_URL: 'http://127.0.0.1:1' })
  const before = readFileSync(file, 'utf8')
  await visit('/keys/kimi', { key: "x'\nKIMI_URL='https://evil.example" })
  await visit('/keys/agent', { key: 'sk-key' })
  await visit('/keys/kimi', { key: 'sk-key' }, { cookie: '' })
  await callApi(service, 'v1/auth/logout', { token, json: {} })
  const { source } = await visit('/keys/kimi', { key: 'sk-key' }, { cookie: await logIn() })
  expect(source).toContain('请先在 Sorvent 里登录')
  expect(readFileSync(file, 'utf8')).toBe(before)
})

test.each([
  [{ KIMI_OPTIONS: '{web_search}' }, 'KIMI_OPTIONS 不是有效的 JSON'],
  [{ KIMI_URL: 'api.moonshot.cn' }, 'KIMI_URL 不是有效的网址'],
  [{ KIMI_KEY: 'sk-密钥' }, 'KIMI_KEY 含有'],
])('the bad entry %o turns off only its own platform', async (entry, reason) => {
  const { visit, active } = await openDashboard({ KIMI_KEY: 'sk-a', YUANBAO_KEY: 'sk-b', ...entry })
  expect(await active()).toEqual(['yuanbao'])
  const { textOf } = await visit()
  expect(textOf('#kimi .outcome')).toContain(reason)
  expect(textOf('.uses')).toContain('腾讯元宝')
})

test('the account page says what each key does, who pays for what, and how far the brands are', async () => {
  const { service, token, visit } = await openDashboard({
    KIMI_KEY: 'sk-a',
    KIMI_URL: 'https://kimi.example/v1',
  })
  const brand = { brand_id: '1', brand_name: '<禾烛>', status: 'active', website_url: 'https://a.cn' }
  const brands = [{ ...brand, analysis_status: 'analyzing' }]
  await callApi(service, 'v1/brands/sync', { token, json: { brands } })
  const { source } = await visit()
  const shown = ['#kimi', '#wenxin', '.uses', '.rows'].map(selector => visibleText(source, selector))
  expect(shown).toEqual([
    'Kimi 已设置 联网搜索，不提供信源 使用设置文件里的地址。它不支持平台的搜索接口时，回答不经联网搜索 保存 获取密钥 重新验证 移除',
    '文心一言 未设置 联网搜索，提供信源 是否搜索由模型自己决定，没有搜索的回答不带信源 保存 获取密钥',
    `Agent使用「Kimi」的密钥付费，模型是 kimi-k2.6 回答分析使用「Kimi」的密钥付费，模型是 kimi-k2.6 练习平台已停用，以免虚构的回答混进真实数据。${service.practiceUrl}`,
    '<禾烛> https://a.cn 分析中',
  ])
})

test('the account page lists the brands without the deleted ones', async () => {
  const { service, token, visit } = await openDashboard({})
  const brands = ['active', 'archived'].map(status => ({
    brand_id: status,
    brand_name: `${status} brand`,
    status,
    website_url: null,
  }))
  await callApi(service, 'v1/brands/sync', { token, json: { brands } })
  const { source } = await visit()
  expect(source).toContain('active brand')
  expect(source).not.toContain('archived brand')
})
