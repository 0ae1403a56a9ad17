import { createServer } from 'node:net'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'

const SWITCH = '--remote-debugging-port='

/**
 * Opens the engines' debugging port when its command-line argument is given, for example by end-to-end tests. Returns
 * the port if another program uses it already.
 */
export async function openDebuggingPort(application: Application): Promise<number | undefined> {
  const argument = process.argv.find(text => text.startsWith(SWITCH))
  const port = Number.parseInt(argument?.slice(SWITCH.length) ?? '', 10)
  if (Number.isNaN(port)) return
  application.appendSwitch('remote-debugging-port', String(port))
  if (!(await checkPortOccupied(port))) return

  log.warn(`[Port collision] Debugging port ${port} is already occupied.`)
  return port
}

function checkPortOccupied(port: number): Promise<boolean> {
  return new Promise(resolve => {
    const server = createServer()
    server.on('error', error => resolve((error as NodeJS.ErrnoException).code === 'EADDRINUSE'))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(false)))
  })
}
