import { createServer } from 'node:net'
import type { TrackingManager } from '../telemetry/tracking-manager'
import { log } from './log'

const SWITCH = '--remote-debugging-port='

/** Whoever starts the application with a debugging port learns when another program has it. */
export async function warnOfTakenDebuggingPort(tracking: TrackingManager, argv = process.argv) {
  const port = Number.parseInt(argv.find(text => text.startsWith(SWITCH))?.slice(SWITCH.length) ?? '', 10)
  if (!port || !(await checkPortOccupied(port))) return
  log.warn(`[Port collision] Debugging port ${port} is already occupied.`)
  tracking.track('sys_port_bind_collision', {
    target_port: port,
    service_name: 'cdp_debugger',
    error_code: 'EADDRINUSE',
  })
  tracking.savePendingEventsSync()
}

export function checkPortOccupied(port: number): Promise<boolean> {
  return new Promise(resolve => {
    const server = createServer()
    server.on('error', error => resolve((error as NodeJS.ErrnoException).code === 'EADDRINUSE'))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(false)))
  })
}
