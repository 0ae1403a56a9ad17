import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import type { LocalServiceMessage } from '../../common/local-service'
import { setting } from '../../common/settings'
import { createScopedLogger } from '../base/log'

export interface LocalServiceOptions {
  /** The service's built program, out/service/start.js. */
  entry: string
  /** Where the service keeps its accounts, records and settings. */
  dataFolder: string
  /** Origins of the window's own pages: no other page may call the service. */
  pageOrigins: readonly string[]
  /** Preferred port; when it is taken, one of the next or any free one serves. */
  port?: number
}

export interface LocalService {
  /** Base address, such as http://127.0.0.1:8000; stays the same until `stop`. */
  readonly url: string
  readonly processId: number
  stop(): Promise<void>
}

const START_TIMEOUT_MS = 15_000
const STOP_TIMEOUT_MS = 3_000
const RESTART_DELAYS_MS = [500, 2_000, 10_000, 60_000]

const log = createScopedLogger('LocalService')

/**
 * Starts the local service as a child process and resolves once it listens. The child lives as long as its
 * channel to this process, so it also ends when this process is killed. One that crashes is started again at
 * the same address.
 */
export async function startLocalService(options: LocalServiceOptions): Promise<LocalService> {
  const { port = Number(setting('servicePort')) } = options
  // Neighbouring ports first: addresses stored in an earlier run then mostly still hold.
  const ports = [port, ...Array.from({ length: 9 }, (_, i) => port + 1 + i), 0]

  let { child, url } = await startChild(options, ports)
  const stopping = new AbortController()

  const supervise = async () => {
    for (let crashes = 0; ; crashes++) {
      await ended(child)
      if (stopping.signal.aborted) return
      log.error(`Ended unexpectedly (${child.signalCode ?? child.exitCode})`)
      const delay = RESTART_DELAYS_MS[Math.min(crashes, RESTART_DELAYS_MS.length - 1)]
      try {
        await sleep(delay, undefined, { ref: false, signal: stopping.signal })
        child = (await startChild(options, [Number(new URL(url).port)])).child
        if (stopping.signal.aborted) return end(child)
      } catch (error) {
        if (stopping.signal.aborted) return
        log.error('Could not be started again:', error)
      }
    }
  }
  const supervised = supervise()

  return {
    url,
    get processId() {
      return child.pid!
    },
    async stop() {
      stopping.abort()
      await Promise.all([end(child), supervised])
    },
  }
}

async function startChild({ entry, dataFolder, pageOrigins }: LocalServiceOptions, ports: number[]) {
  const args = [
    `--data=${dataFolder}`,
    ...ports.map(port => `--port=${port}`),
    ...pageOrigins.map(origin => `--page-origin=${origin}`),
  ]
  const child = fork(entry, args, { execArgv: [], stdio: ['ignore', 'pipe', 'pipe', 'ipc'] })
  createInterface({ input: child.stdout! }).on('line', log.info)
  createInterface({ input: child.stderr! }).on('line', log.warn)
  child.on('error', error => log.error(error))

  const timeout = AbortSignal.timeout(START_TIMEOUT_MS)
  try {
    const [message] = (await Promise.race([
      once(child, 'message', { signal: timeout }),
      ended(child).then(() => [{ error: `exit code ${child.exitCode}` }]),
    ])) as [LocalServiceMessage]
    if ('error' in message) throw new Error(message.error)
    log.info('Listening at', message.url)
    return { child, url: message.url }
  } catch (error) {
    child.kill('SIGKILL')
    const reason = errorMessage(error)
    throw new AppError(
      'service_unavailable',
      `本地服务未能启动：${reason}`,
      { entry, dataFolder },
      { cause: error },
    )
  }
}

/** Closing the channel asks the service to end; one that hangs is killed. */
async function end(child: ChildProcess) {
  if (child.connected) child.disconnect()
  const timer = setTimeout(() => child.kill('SIGKILL'), STOP_TIMEOUT_MS)
  await ended(child)
  clearTimeout(timer)
}

async function ended(child: ChildProcess) {
  if (child.exitCode === null && child.signalCode === null)
    await new Promise(resolve => child.once('exit', resolve))
}
