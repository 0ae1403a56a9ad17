import { once } from 'node:events'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'

interface LoopbackListener {
  readonly port: number
  close(): void
}

/** Errors that mean this computer has no IPv6 loopback address. */
const NO_IPV6 = ['EADDRNOTAVAIL', 'EAFNOSUPPORT', 'EINVAL']
const PORT_TAKEN = ['EADDRINUSE', 'EACCES']
const ANY_PORT_ATTEMPTS = 5

/**
 * Listens on the first of the ports (0 means any) that is free on both loopback addresses. Browsers try `[::1]` first
 * for "localhost" names, so a program listening there could pose as us. Connections are handed over paused.
 */
export async function listenOnLoopback(
  ports: readonly number[],
  onConnection: (socket: Socket) => void,
): Promise<LoopbackListener> {
  let failure: unknown = new Error('No port was given')
  for (const wanted of ports.flatMap(port => (port ? [port] : Array(ANY_PORT_ATTEMPTS).fill(0)))) {
    const servers = [0, 1].map(() => createServer({ pauseOnConnect: true }, onConnection))
    const close = () => servers.forEach(server => server.close())
    try {
      const port = await listen(servers[0], wanted, '127.0.0.1')
      await listen(servers[1], port, '::1').catch(error => {
        if (!NO_IPV6.includes(error.code)) throw error
      })
      return { port, close }
    } catch (error) {
      close()
      failure = error
      if (!PORT_TAKEN.includes((error as NodeJS.ErrnoException).code ?? '')) break
    }
  }
  throw failure
}

async function listen(server: Server, port: number, host: string) {
  await once(server.listen(port, host), 'listening')
  return (server.address() as AddressInfo).port
}
