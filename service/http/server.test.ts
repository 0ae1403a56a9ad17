import { type IncomingMessage, request } from 'node:http'
import { networkInterfaces } from 'node:os'
import { parseHTML } from 'linkedom'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fetchWithLocalhost } from '../../common/localhost-fetch'
import { practiceContentPlatforms } from '../../common/practice-content-platforms'
import { callApi, startTestService } from '../testing'

const pageOrigin = 'https://app.velmora.localhost'

const statusFor = (url: string, headers: Record<string, string>) =>
  new Promise<number>((resolve, reject) =>
    request(url, { headers }, response => resolve(response.resume().statusCode!))
      .on('error', reject)
      .end(),
  )

test('requests with a foreign host name or origin are refused', async () => {
  const service = await startTestService({ pageOrigins: [pageOrigin] })
  const port = new URL(service.url).port
  const page = `${service.url}/terms`

  expect(await statusFor(page, {})).toBe(200)
  expect(await statusFor(page, { Host: `localhost:${port}` })).toBe(200)
  for (const Host of [`evil.example:${port}`, `evil.localhost:${port}`])
    expect(await statusFor(page, { Host })).toBe(421)

  expect(await statusFor(page, { Origin: service.url })).toBe(200)
  expect(await statusFor(page, { Origin: pageOrigin })).toBe(200)
  expect(await statusFor(page, { 'Sec-Fetch-Site': 'cross-site', 'Sec-Fetch-Mode': 'navigate' })).toBe(200)
  for (const Origin of ['https://evil.example', 'null', service.practiceUrl])
    expect(await statusFor(page, { Origin })).toBe(403)
  expect(await statusFor(page, { 'Sec-Fetch-Site': 'cross-site', 'Sec-Fetch-Mode': 'no-cors' })).toBe(403)

  const outward = Object.values(networkInterfaces())
    .flat()
    .find(address => address?.family === 'IPv4' && !address.internal)
  if (outward) await expect(fetch(`http://${outward.address}:${port}/terms`)).rejects.toThrow()
})

test("the window's origin gets CORS headers with credentials, also on refusals", async () => {
  const service = await startTestService({ pageOrigins: [pageOrigin] })
  const headers = { Origin: pageOrigin }
  const preflight = await fetch(`${service.url}/api/v1/brands`, {
    method: 'OPTIONS',
    headers: {
      ...headers,
      'Access-Control-Request-Method': 'GET',
      'Access-Control-Request-Headers': 'authorization',
    },
  })
  expect(preflight.status).toBe(204)
  expect(preflight.headers.get('access-control-allow-headers')).toBe('authorization')

  const refused = await callApi(service, 'v1/brands', { headers })
  expect(refused).toMatchObject({ status: 401, code: 'unauthorized', data: null })
  for (const reply of [preflight, refused]) {
    expect(reply.headers.get('access-control-allow-origin')).toBe(pageOrigin)
    expect(reply.headers.get('access-control-allow-credentials')).toBe('true')
  }
  expect(await callApi(service, 'v1/nothing')).toMatchObject({ status: 404, code: 'not_found' })
})

test('callers are told every minute that their request is still being processed', async () => {
  const service = await startTestService()
  service.misbehave('GET /terms', { delayMs: 500 })
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const statuses: number[] = []
  const reply = new Promise<IncomingMessage>((resolve, reject) =>
    request(`${service.url}/terms`, resolve)
      .on('information', ({ statusCode }) => statuses.push(statusCode))
      .on('error', reject)
      .end(),
  )
  await expect.poll(() => vi.getTimerCount()).toBe(1)
  vi.advanceTimersByTime(120_000)
  expect((await reply).resume().statusCode).toBe(200)
  expect(statuses).toEqual([102, 102])
  expect(vi.getTimerCount()).toBe(0)
})

test('tests can make an endpoint slow, refuse, or send an invalid reply', async () => {
  const service = await startTestService()
  const { access_token: token } = await service.signUp('lin')
  const me = () => callApi(service, 'v1/auth/me', { token })
  const route = 'GET /api/v1/auth/me'

  service.misbehave(route, { status: 503, code: 'BUSY', times: 1 })
  expect(await me()).toMatchObject({ status: 503, code: 'BUSY' })
  expect((await me()).status).toBe(200)

  const start = performance.now()
  const end = service.misbehave(route, { delayMs: 100 })
  expect((await me()).status).toBe(200)
  expect(performance.now() - start).toBeGreaterThan(95)
  end()

  service.misbehave(route, { body: '<html>', times: 1 })
  await expect(me()).rejects.toThrow('JSON')
  expect(() => service.misbehave('GET /api/v1/misspelt', {})).toThrow()
})

test('each site has the style sheets, scripts, pictures and pages that its pages name', async () => {
  const service = await startTestService()
  const account = { name: 'lin', password: 'lamp on the desk' }
  await service.signUp(account.name, account.password)
  const addressOf = (host: string) => `http://${host}:${new URL(service.url).port}`
  const visited = new Set<string>()
  const broken: string[] = []
  async function visit(address: string, cookie: string) {
    if (visited.has(address)) return
    visited.add(address)
    const response = await fetchWithLocalhost(address, { headers: { cookie } })
    const source = await response.text()
    if (response.status !== 200 || !source) broken.push(address)
    if (!response.headers.get('content-type')?.startsWith('text/html')) return
    const { document } = parseHTML(source)
    const text = document.body.textContent!
    const isRendered = !/^\s*(#+|-|\d+\.) |\*\*|\[\^|\b(false|null|undefined|NaN)\b|\[object/m.test(text)
    if (!isRendered || /="(undefined|null|NaN)"/.test(source)) broken.push(address)
    for (const name of ['src', 'href'])
      for (const element of document.querySelectorAll(`[${name}]`)) {
        const url = new URL(element.getAttribute(name)!, response.url)
        if (url.origin === new URL(address).origin) await visit(url.href, cookie)
      }
  }
  const sites = [
    [service.url, '/dashboard/login'],
    [service.practiceUrl, '/login'],
    ...practiceContentPlatforms.map(({ host }) => [addressOf(host), '/signup']),
  ]
  for (const [url, path] of sites) {
    const form = {
      method: 'POST',
      body: new URLSearchParams(account).toString(),
      redirect: 'manual',
    } as const
    const { headers } = await fetchWithLocalhost(url + path, form)
    await visit(`${url}/`, headers.get('set-cookie')!.split(';')[0])
    await visit(url + path, '')
  }
  for (const name of ['news', 'home', 'review', 'forum'])
    await visit(`${addressOf(`${name}.localhost`)}/`, '')
  for (const path of ['/terms', '/media-delivery-terms', '/privacy', '/contact/support'])
    await visit(service.url + path, '')
  expect(broken).toEqual([])
  const paths = [...visited].map(address => new URL(address).pathname)
  expect(paths).toEqual(
    expect.arrayContaining(['/forms.js', '/chat.js', '/editor.js', '/backdrop.js', '/cabin-size-rules']),
  )
})

test('requests that cannot be read are refused with the reason', async () => {
  const service = await startTestService()
  const post = async (path: string, body: string) => {
    const response = await fetch(service.url + path, { method: 'POST', body })
    return [response.status, ((await response.json()) as { message: string }).message]
  }
  expect(await post('/api/track', '{')).toEqual([400, '请求内容不是有效的 JSON'])
  expect(await post('/api/track', '"')).toEqual([400, '请求内容不是有效的 JSON'])
  expect(await post('/api/v1/shared-workflows/%E6/failures', '{}')).toEqual([400, '地址的编码无效'])
  expect(await post('/api/track', JSON.stringify('长'.repeat(6 << 20)))).toEqual([413, '请求内容过大'])
  const page = await fetch(`${service.url}/nowhere`)
  expect([page.status, await page.text()]).toEqual([404, expect.stringMatching(/没有找到页面.*返回首页/s)])
})
