import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { fetchWithLocalhost } from './localhost-fetch'

async function startEchoServer() {
  const server = createServer(async (request, response) => {
    const { method, url, headers } = request
    if (url === '/hang') return
    if (url === '/moved') return response.writeHead(303, { Location: `http://b.localhost:${port}/new` }).end()
    if (url === '/kept') return response.writeHead(307, { Location: '/kept-again' }).end()
    if (url === '/kept-again') return response.writeHead(308, { Location: '/new?a=1' }).end()
    if (url === '/loop') return response.writeHead(302, { Location: '/loop' }).end()
    if (url === '/empty') return response.writeHead(204, { 'Set-Cookie': ['a=1', 'b=2'] }).end()
    response.end(
      JSON.stringify({ method, host: headers.host, cookie: headers.cookie, body: await text(request) }),
    )
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo
  return port
}

test('sends the host name, and follows a redirect to another host without cookies or body', async () => {
  const port = await startEchoServer()
  const post = { method: 'POST', headers: { Cookie: 'a=1' }, body: '你好' }
  const direct = await fetchWithLocalhost(`http://a.localhost:${port}/`, post)
  expect(await direct.json()).toEqual({
    method: 'POST',
    host: `a.localhost:${port}`,
    cookie: 'a=1',
    body: '你好',
  })

  const moved = await fetchWithLocalhost(`http://a.localhost:${port}/moved`, post)
  expect(moved.url).toBe(`http://b.localhost:${port}/new`)
  expect(await moved.json()).toEqual({ method: 'GET', host: `b.localhost:${port}`, body: '' })
})

test('some redirects repeat the request, an endless one fails, and it can be left to the caller', async () => {
  const site = `http://a.localhost:${await startEchoServer()}`
  const put = { method: 'PUT', headers: { Cookie: 'a=1' }, body: '你好' }
  const kept = await fetchWithLocalhost(`${site}/kept`, put)
  expect(kept.url).toBe(`${site}/new?a=1`)
  expect(await kept.json()).toMatchObject({ method: 'PUT', cookie: 'a=1', body: '你好' })
  await expect(fetchWithLocalhost(`${site}/loop`)).rejects.toMatchObject({
    message: 'fetch failed',
    cause: { message: 'Too many redirects' },
  })
  const manual = await fetchWithLocalhost(`${site}/loop`, { redirect: 'manual' })
  expect([manual.status, manual.headers.get('location')]).toEqual([302, '/loop'])
})

test('a reply without a body keeps all its headers', async () => {
  const reply = await fetchWithLocalhost(`http://a.localhost:${await startEchoServer()}/empty`)
  expect([reply.status, reply.statusText, reply.body]).toEqual([204, 'No Content', null])
  expect(reply.headers.getSetCookie()).toEqual(['a=1', 'b=2'])
})

test('rejects with the reason of the signal', async () => {
  const address = `http://a.localhost:${await startEchoServer()}/hang`
  await expect(fetchWithLocalhost(address, { signal: AbortSignal.timeout(20) })).rejects.toMatchObject({
    name: 'TimeoutError',
  })
})
