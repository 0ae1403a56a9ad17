import { request } from 'node:http'
import { networkInterfaces } from 'node:os'
import { expect, test } from 'vitest'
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
