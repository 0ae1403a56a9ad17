import { createServer, type IncomingMessage } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { useProxyOf } from './prepare-fetch'

test.each([
  ['http_proxy', 'http://'],
  ['HTTP_PROXY', 'http://'],
  ['all_proxy', ''],
])(
  'requests go through the proxy in %s="%s…", except those to excluded hosts and to this computer',
  async (name, scheme) => {
    const asked: string[] = []
    const proxy = createServer(({ headers }, response) => response.end(headers.host))
    proxy.on('connect', ({ url }: IncomingMessage, client: Socket) => {
      asked.push(url!)
      const server = connect((proxy.address() as AddressInfo).port, '127.0.0.1', () => {
        client.write('HTTP/1.1 200 OK\r\n\r\n')
        client.pipe(server).pipe(client)
      })
    })
    await new Promise<void>(done => proxy.listen(0, '127.0.0.1', done))
    const host = `127.0.0.1:${(proxy.address() as AddressInfo).port}`
    const address = `http://${host}`
    const stop = useProxyOf({ [name]: scheme + host, no_proxy: 'intranet.invalid' })
    onTestFinished(() => {
      stop()
      proxy.closeAllConnections()
      proxy.close()
    })
    const read = (url: string) =>
      fetch(url, { signal: AbortSignal.timeout(20_000) }).then(reply => reply.text())
    expect(await read('http://platform.invalid/chat')).toBe('platform.invalid')
    expect(await read(address)).toBe(host)
    await expect(read('http://intranet.invalid/')).rejects.toThrow('fetch failed')
    expect(asked).toEqual(['platform.invalid:80'])
  },
)

test('with no_proxy="*" no request goes through the proxy', async () => {
  onTestFinished(useProxyOf({ http_proxy: 'http://127.0.0.1:9', no_proxy: '*' }))
  const fromProxy = { cause: { code: 'ECONNREFUSED' } }
  await expect(fetch('http://platform.invalid/')).rejects.not.toMatchObject(fromProxy)
})
