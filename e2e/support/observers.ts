import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'puppeteer-core'
import { onTestFinished } from 'vitest'

/** Returns a growing list of the errors on the page's console, including those logged before the call. */
export async function recordConsoleErrors(page: Page) {
  const errors: string[] = []
  const session = await page.createCDPSession()
  session.on('Log.entryAdded', ({ entry: { level, text, url } }) => {
    if (level === 'error') errors.push(`${text} ${url ?? ''}`)
  })
  session.on('Runtime.consoleAPICalled', ({ type, args }) => {
    if (type === 'error') errors.push(args.map(({ value, description }) => value ?? description).join(' '))
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) => {
    errors.push(exception?.description ?? text)
  })
  await Promise.all([session.send('Log.enable'), session.send('Runtime.enable')])
  return errors
}

/**
 * Starts a proxy that records and refuses every request, until the test ends. With the returned environment, the
 * engines send it everything that is not addressed to this computer.
 */
export async function recordOutsideRequests() {
  const requested: string[] = []
  const server = createServer()
  for (const event of ['request', 'connect'])
    server.on(event, ({ url, socket }) => {
      requested.push(url)
      socket.destroy()
    })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  return { env: { all_proxy: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }, requested }
}
