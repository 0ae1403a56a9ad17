import { type ChildProcess, fork } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import { replaceFile } from '../../common/files'
import {
  APPLICATION_KEY_VARIABLE,
  type LocalServiceMessage,
  type ServiceRecovery,
  signInProof,
} from '../../common/local-service'
import { listenOnLoopback } from '../../common/loopback-listener'
import { setting } from '../../common/settings'
import { startOptions } from '../../runtime/start-variables.mjs'
import { createScopedLogger } from '../base/log'

interface LocalServiceOptions {
  /** The service's built program, out/service/start.js. */
  entry: string
  /** Where the service keeps its accounts, records and settings. */
  dataFolder: string
  /** The origins of the window's own pages. No other page may call the service. */
  pageOrigins: readonly string[]
  /** The preferred port of the first run. If it is taken, one of the following ports or any free port is used. */
  port?: number
}

export interface LocalService {
  /** The base URL, such as http://127.0.0.1:8000. It does not change until `stop`. */
  readonly url: string
  readonly processId: number
  /**
   * Resolves when the service is ready, with what it did if its database was damaged. Rejects if it cannot start.
   * Connections wait for it.
   */
  readonly started: Promise<ServiceRecovery | undefined>
  /** Returns the proof without which the service lets no sign-in with this challenge through. */
  signInProof(codeChallenge: string): string
  stop(): Promise<void>
}

/** On a slow disk, the first start after the computer's own takes more than a minute. */
const START_TIMEOUT_MS = 5 * 60_000
const STOP_TIMEOUT_MS = 3_000
const RESTART_DELAYS_MS = [500, 2_000, 10_000, 60_000]
/** A crash after this much uptime counts as the first one again. */
const HEALTHY_UPTIME_MS = 60_000
/** How long a new connection waits for a service that is restarting. */
const CONNECTION_WAIT_MS = 3_000

const log = createScopedLogger('LocalService')

/**
 * Starts the local service as a child process and restarts it after a crash. The child lives as long as its channel
 * to this process, so it also ends when this process is killed.
 *
 * This process holds the port and passes each connection to the child. No other program can take the port while the
 * child is down and receive the user's tokens. It also lets the window open while the child is still starting.
 */
export async function startLocalService(options: LocalServiceOptions): Promise<LocalService> {
  const { dataFolder, port = Number(setting('servicePort')) } = options
  const firstPort = readFirstPort(dataFolder)
  const preferred = (!process.env.VELMORA_SERVICE_PORT && firstPort) || port
  const ports = [preferred, port, ...Array.from({ length: 9 }, (_, i) => port + 1 + i), 0]
  const applicationKey = randomBytes(32).toString('base64url')

  const listener = await listenOnLoopback(ports, socket => void passOn(socket, started, () => child))
  const stopping = new AbortController()
  const start = () => startChild(options, listener.port, applicationKey, stopping.signal)
  const first = start()
  let { child } = first
  const started = first.ready.then(
    ({ recovery }) => {
      if (!firstPort) rememberFirstPort(dataFolder, listener.port)
      return recovery
    },
    (error): undefined => {
      listener.close()
      if (!stopping.signal.aborted) throw error
    },
  )

  const supervise = async () => {
    for (let crashes = 0; ; crashes++) {
      const startedAt = performance.now()
      await ended(child)
      if (stopping.signal.aborted) return
      log.error(`Ended unexpectedly (${child.signalCode ?? child.exitCode})`)
      if (performance.now() - startedAt >= HEALTHY_UPTIME_MS) crashes = 0
      const delay = RESTART_DELAYS_MS[Math.min(crashes, RESTART_DELAYS_MS.length - 1)]
      await sleep(delay, undefined, { ref: false, signal: stopping.signal }).catch(() => {})
      if (stopping.signal.aborted) return
      const next = start()
      try {
        await next.ready
        child = next.child
      } catch (error) {
        log.error('Could not be started again:', error)
      }
      if (stopping.signal.aborted) return end(next.child)
    }
  }
  const supervised = started.then(supervise, () => {})

  return {
    url: `http://127.0.0.1:${listener.port}`,
    started,
    get processId() {
      return child.pid!
    },
    signInProof: codeChallenge => signInProof(applicationKey, codeChallenge),
    async stop() {
      stopping.abort()
      await Promise.all([end(child), supervised])
      listener.close()
    },
  }
}

const firstPortPath = (dataFolder: string) => join(dataFolder, 'first-port')

/**
 * Stored addresses, such as those of published practice articles, are valid only on the same port. So the service
 * returns to the port of its first run, even after another program had taken it for a while.
 */
function readFirstPort(dataFolder: string): number | undefined {
  try {
    const port = Number(readFileSync(firstPortPath(dataFolder), 'utf8'))
    if (Number.isInteger(port) && port > 0 && port < 65_536) return port
  } catch {
    // There is no note before the first run has started.
  }
}

function rememberFirstPort(dataFolder: string, port: number) {
  try {
    replaceFile(firstPortPath(dataFolder), String(port))
  } catch (error) {
    log.warn('Could not remember the port:', error)
  }
}

async function passOn(socket: Socket, started: Promise<unknown>, getChild: () => ChildProcess) {
  socket.on('error', () => {})
  await started.catch(() => {})
  for (
    const deadline = performance.now() + CONNECTION_WAIT_MS;
    performance.now() < deadline;
    await sleep(50)
  ) {
    const child = getChild()
    if (child.connected) return void child.send('connection', socket, error => error && socket.destroy())
  }
  socket.destroy()
}

function startChild(
  { entry, dataFolder, pageOrigins }: LocalServiceOptions,
  port: number,
  applicationKey: string,
  stopping: AbortSignal,
) {
  const args = [
    `--data=${dataFolder}`,
    `--port=${port}`,
    ...pageOrigins.map(origin => `--page-origin=${origin}`),
  ]
  const child = fork(entry, args, {
    // The service mostly passes data on. By default its heap would grow to a multiple of what it needs.
    execArgv: [...startOptions, '--optimize-for-size'],
    env: { ...process.env, [APPLICATION_KEY_VARIABLE]: applicationKey },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    windowsHide: true,
  })
  createInterface({ input: child.stdout! }).on('line', log.info)
  createInterface({ input: child.stderr! }).on('line', log.warn)
  child.on('error', error => log.error(error))
  return { child, ready: untilReady(child, stopping, { entry, dataFolder }) }
}

async function untilReady(
  child: ChildProcess,
  stopping: AbortSignal,
  details: { entry: string; dataFolder: string },
) {
  const signal = AbortSignal.any([stopping, AbortSignal.timeout(START_TIMEOUT_MS)])
  try {
    const [message] = (await Promise.race([
      once(child, 'message', { signal }),
      ended(child).then(() => [{ error: `exit code ${child.exitCode}` }]),
    ])) as [LocalServiceMessage]
    if ('error' in message) throw new Error(message.error)
    log.info('Listening at', message.url)
    return message
  } catch (error) {
    child.kill('SIGKILL')
    const reason = errorMessage(error)
    throw new AppError('service_unavailable', `本地服务未能启动：${reason}`, details, { cause: error })
  }
}

/** Closing the IPC channel asks the service to exit. If it hangs, it is killed. */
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
