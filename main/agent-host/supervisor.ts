import type { ChildProcess } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { basename } from 'node:path'
import type { RuntimeFatal, WorkerCommand, WorkerMessage } from '../../common/agent/messages'
import type { WorkerSettings } from '../../common/agent/worker-environment'
import { AppError } from '../../common/app-error'
import type { Track } from '../../common/usage-events'
import { within } from '../../common/within'
import { createScopedLogger } from '../base/log'
import { forkWorker } from './worker-process'

export const SUPERVISOR_TIMING = {
  startTimeoutMs: 30_000,
  killAfterMs: 10_000,
  replyLimitMs: 5000,
  /** One delay for each restart. The count covers the supervisor's whole life. */
  restartDelaysMs: [1000, 5000, 25_000],
}

export interface SupervisorOptions {
  workerPath: string
  settings: WorkerSettings
  track: Track
  timing?: Partial<typeof SUPERVISOR_TIMING>
}

export interface WorkerExit {
  code: number | null
  signal: string | null
  /** False when nobody asked the process to stop. */
  wasRequested: boolean
}

const log = createScopedLogger('RuntimeSupervisor')

/** Owns one worker process: starts it, restarts it after a crash and stops it. It cannot be used after `stop`. */
export class AgentRuntimeSupervisor extends EventEmitter<{
  message: [WorkerMessage]
  ready: []
  degraded: [detail: string | undefined]
  exit: [WorkerExit]
}> {
  readonly #options: SupervisorOptions
  readonly #timing: typeof SUPERVISOR_TIMING
  #child: ChildProcess | undefined
  #startedAt = 0
  #restartCount = 0
  #restartTimer: NodeJS.Timeout | undefined
  #isStopped = false
  #isDegraded = false

  constructor(options: SupervisorOptions) {
    super()
    this.#options = options
    this.#timing = { ...SUPERVISOR_TIMING, ...options.timing }
  }

  /** Undefined while a restart is pending, after the last restart, and from the moment of `stop`. */
  get processId() {
    return this.#isStopped ? undefined : this.#child?.pid
  }

  /** Resolves when the worker has reported that it is ready. */
  async start() {
    if (this.#isStopped) throw notRunning()
    this.#spawn()
    const { startTimeoutMs } = this.#timing
    const listening = new AbortController()
    const exited = once(this, 'exit', listening).then(([{ code, signal }]) => {
      throw new AppError('runtime_not_ready', `Runtime Worker 提前退出 (code=${code}, signal=${signal})`)
    })
    const degraded = once(this, 'degraded', listening).then(([detail]) => {
      throw new AppError('runtime_not_ready', `Agent 创建失败: ${detail}`)
    })
    try {
      await within(
        startTimeoutMs,
        Promise.race([once(this, 'ready', listening), exited, degraded]),
        () => new AppError('timeout', `Runtime Worker 启动超时 (${startTimeoutMs}ms)`),
      )
    } finally {
      listening.abort()
    }
  }

  sendCommand(command: WorkerCommand) {
    if (this.processId === undefined) throw notRunning()
    log.debug(`sendCommand type=${command.type}, method=${'method' in command ? command.method : 'N/A'}`)
    // A write only fails when the process is ending, and its exit settles whatever waits for it.
    this.#child?.send(
      command,
      error => error && log.debug(`${command.type} was not delivered:`, error.message),
    )
  }

  /** Ends a process that no longer replies or could not build its agent. It is then restarted as after a crash. */
  async restartIfBroken() {
    const child = this.#child
    if (!child || this.#isStopped || (!this.#isDegraded && (await this.#doesReply()))) return
    if (child !== this.#child) return
    log.warn('Ending a worker that is of no use:', this.#options.settings.brandId)
    const exited = once(this, 'exit')
    child.kill('SIGKILL')
    await exited
  }

  async #doesReply() {
    const { accountId, brandId } = this.#options.settings
    const listening = new AbortController()
    const replied = once(this, 'message', listening).then(() => true)
    this.sendCommand({
      type: 'CloseTransportStream',
      requestId: 'ping',
      threadId: '',
      streamId: '',
      accountId,
      brandId,
    })
    try {
      return await within(this.#timing.replyLimitMs, replied, () => new Error('The worker does not reply'))
    } catch {
      return false
    } finally {
      listening.abort()
    }
  }

  /** Resolves when the process has exited or has been killed. */
  async stop() {
    this.#isStopped = true
    clearTimeout(this.#restartTimer)
    if (!this.#child) return
    const exited = once(this, 'exit')
    // The worker saves its conversations and exits. On Windows a signal would end it before it could.
    if (this.#child.connected) this.#child.disconnect()
    const timer = setTimeout(() => {
      this.kill()
      const alert = { leaked_type: 'node', leaked_count: 1, reclaimed_success: true }
      this.#options.track('sys_zombie_process_alert', alert)
    }, this.#timing.killAfterMs)
    await exited
    clearTimeout(timer)
  }

  /** Ends the process at once and reports its exit without waiting for it. */
  kill() {
    this.#isStopped = true
    clearTimeout(this.#restartTimer)
    this.#child?.kill('SIGKILL')
    this.#handleExit(this.#child, null, 'SIGKILL')
  }

  #spawn() {
    const child = forkWorker(this.#options.workerPath, this.#options.settings)
    this.#child = child
    this.#startedAt = Date.now()
    child.on('message', message => child === this.#child && this.#receive(message as WorkerMessage))
    child.on('exit', (code, signal) => this.#handleExit(child, code, signal))
    child.on('error', ({ code = 'UNKNOWN', message }: NodeJS.ErrnoException) => {
      log.error(`[Worker] spawn error: ${code} - ${message}`)
      this.#trackError({ error_phase: 'spawn', error_code: code, error_message: message })
      // A process that never started emits no exit event.
      if (child.pid === undefined) this.#handleExit(child, null, null)
    })
  }

  #receive(message: WorkerMessage) {
    try {
      this.emit('message', message)
      if (message.type === 'RuntimeFatal') this.#reportFatal(message)
      if (message.type !== 'RuntimeHealth') return
      this.#isDegraded = message.status === 'degraded'
      if (message.status === 'ready') this.emit('ready')
      if (message.status === 'degraded') this.emit('degraded', message.detail)
    } catch (error) {
      log.error('Could not handle a message from the worker:', error)
    }
  }

  #handleExit(child: ChildProcess | undefined, code: number | null, signal: string | null) {
    if (!child || child !== this.#child) return
    this.#child = undefined
    if (!this.#isStopped && code)
      this.#options.track('sys_process_crash', {
        target_process: 'utility',
        exit_code: code,
        termination_reason: signal ?? 'crashed',
      })
    this.emit('exit', { code, signal, wasRequested: this.#isStopped })
    if (!this.#isStopped) this.#scheduleRestart()
  }

  #scheduleRestart() {
    const { restartDelaysMs } = this.#timing
    const delayMs = restartDelaysMs[this.#restartCount++]
    if (delayMs === undefined) return log.error('Worker crashed again; the next request starts a new one')
    log.warn(`Worker crashed, restarting (${this.#restartCount}/${restartDelaysMs.length}) in ${delayMs}ms`)
    const restart = () => this.start().catch(error => log.warn('The restart failed:', error.message))
    this.#restartTimer = setTimeout(restart, delayMs)
  }

  #reportFatal({ reason, error }: RuntimeFatal) {
    log.error(`[Worker] RuntimeFatal reason=${reason}: ${error.message}`, error.stack)
    this.#trackError({
      error_phase: 'runtime',
      error_code: reason,
      error_type: reason,
      error_message: error.message,
      worker_uptime_sec: Math.round((Date.now() - this.#startedAt) / 1000),
    })
  }

  #trackError(properties: Record<string, unknown>) {
    const { track, workerPath, settings } = this.#options
    track('sys_worker_error', {
      ...properties,
      worker_script: basename(workerPath),
      brand_id: settings.brandId,
      retry_attempt: this.#restartCount,
    })
  }
}

const notRunning = () => new AppError('runtime_not_ready', 'Runtime Worker not running')
