import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

export interface Display {
  /** Such as ":99", for the environment variable DISPLAY. */
  name: string
  stop(): void
}

/** A screen of the test's own with a window manager: nobody's real screen flickers, and keys reach the right window. */
export async function startDisplay(): Promise<Display> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = await Promise.race([
    once(server.stdio[3] as Readable, 'data'),
    once(server, 'error').then(([error]) => {
      throw new Error('End-to-end tests need Xvfb and openbox', { cause: error })
    }),
  ])
  const name = `:${String(number).trim()}`
  const children: ChildProcess[] = [server]
  children.push(spawn('openbox', { env: { ...process.env, DISPLAY: name }, stdio: 'ignore' }))
  return {
    name,
    stop() {
      for (const child of children.reverse()) child.kill()
    },
  }
}
