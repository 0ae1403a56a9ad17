// A virtual X display, for tests and for computers without a screen.
import { spawn } from 'node:child_process'
import { isInstalled } from './setup.mjs'

/** Returns the value for DISPLAY and a function that stops the display. */
export async function startVirtualDisplay() {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const display = await new Promise((resolve, reject) => {
    server.on('error', reject).on('exit', code => reject(new Error(`Xvfb ended (${code})`)))
    server.stdio[3].once('data', number => resolve(`:${String(number).trim()}`))
  })
  // Windows get focus, minimise and maximise only with a window manager.
  const manager = isInstalled('openbox')
    ? spawn('openbox', [], { stdio: 'ignore', env: { ...process.env, DISPLAY: display } })
    : undefined
  const stop = () => {
    manager?.kill()
    server.kill()
  }
  process.on('exit', stop)
  return { display, stop }
}
