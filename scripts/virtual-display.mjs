// A virtual X display, for tests and for computers without a screen.
import { execFileSync, spawn } from 'node:child_process'
import { isInstalled } from './setup.mjs'

/** Returns the value for DISPLAY and a function that stops the display. */
export async function startVirtualDisplay({ width = 1600, height = 1000, scale = 1 } = {}) {
  // Without "-noreset" the server forgets the scale when xrdb disconnects.
  const options = ['-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-noreset']
  const server = spawn('Xvfb', ['-displayfd', '3', ...options], {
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
  if (scale !== 1)
    execFileSync('xrdb', ['-display', display, '-nocpp', '-merge'], { input: `Xft.dpi: ${96 * scale}\n` })
  return { display, stop }
}
