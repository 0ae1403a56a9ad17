import { EventEmitter } from 'node:events'
import { mkdirSync } from 'node:fs'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { WorkerCommand, WorkerIdentity, WorkerMessage } from '../../common/agent/messages'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import { validateBrandId } from '../../common/ipc/guards'
import { createScopedLogger } from '../base/log'
import * as paths from '../base/user-data'
import { AgentRuntimeSupervisor, type SupervisorOptions, type WorkerExit } from './supervisor'

export interface WorkerEntry extends WorkerIdentity {
  supervisor: AgentRuntimeSupervisor
}

export interface PoolOptions extends Omit<SupervisorOptions, 'settings'> {
  userDataDir: string
  /** False for a deleted or archived brand, whose folders a new worker would create again. */
  hasBrand(brandId: string): boolean
  /** Whether the worker's process can end without anyone noticing. */
  isIdle(worker: WorkerIdentity): boolean
  /** How long an idle process is kept for the next request. */
  keepIdleMs?: number
}

interface Slot {
  entry: WorkerEntry
  lastUsedAt: number
  /** Present during the first start; every caller waits for the same one. */
  starting?: Promise<WorkerEntry>
  /** The user did not want to wait for the first process, so a second one is starting in its place. */
  isSecondStart?: boolean
}

/**
 * A process occupies about 50 MB. Starting it again takes a third of a second, and the window asks for that as soon as
 * the user begins to write or points at the conversations.
 */
const KEEP_IDLE_MS = 60_000

const log = createScopedLogger('AgentWorkerPool')

export const workerKey = ({ accountId, brandId }: WorkerIdentity) => `${accountId}::${brandId}`

/**
 * Keeps at most one live worker process for each account and brand, since two would write one database. A process that
 * has been idle for a minute ends, and the next request starts a new one.
 */
export class AgentWorkerPool extends EventEmitter<{
  message: [WorkerIdentity, WorkerMessage]
  exit: [WorkerIdentity, WorkerExit]
}> {
  readonly #options: PoolOptions
  readonly #maxWorkers = LLM_CONFIG.MAX_WORKERS
  readonly #slots = new Map<string, Slot>()
  /** Workers that have left the pool but whose process may still be alive. */
  readonly #stopping = new Map<WorkerEntry, Promise<unknown>>()
  #isClosed = false

  constructor(options: PoolOptions) {
    super()
    this.#options = options
    const { keepIdleMs = KEEP_IDLE_MS } = options
    setInterval(() => this.#endIdle(keepIdleMs), keepIdleMs / 10).unref()
  }

  async getOrCreateWorker({ accountId, brandId }: WorkerIdentity): Promise<WorkerEntry> {
    validateBrandId(brandId)
    if (/^\.{0,2}$|[/\\]/.test(accountId)) throw new AppError('validation', 'Invalid account ID format')
    if (this.#isClosed) throw new AppError('runtime_not_ready', '应用正在退出')

    const key = workerKey({ accountId, brandId })
    const slot = this.#slots.get(key)
    if (slot) slot.lastUsedAt = performance.now()
    if (slot?.starting) return slot.starting
    if (slot?.entry.supervisor.processId !== undefined) return slot.entry
    if (!this.#options.hasBrand(brandId)) throw new AppError('not_found', '品牌不存在或已归档')
    if (slot) {
      log.info(`Stale worker found for ${key}, recreating...`)
      this.#remove(slot)
    }
    this.#makeRoom()

    const created: Slot = {
      entry: this.#createEntry({ accountId, brandId }),
      lastUsedAt: performance.now(),
    }
    this.#slots.set(key, created)
    created.starting = this.#start(created)
    return created.starting
  }

  /** Posts a command without waiting. During the worker's first start the command is dropped. */
  sendCommand(worker: WorkerIdentity, command: WorkerCommand) {
    const slot = this.#slots.get(workerKey(worker))
    if (!slot) {
      const message = `Worker not found for accountId=${worker.accountId}, brandId=${worker.brandId}`
      throw new AppError('runtime_not_ready', message)
    }
    if (!slot.starting) slot.entry.supervisor.sendCommand(command)
  }

  /** Posts a command that has no meaning once the worker is gone. */
  sendIfRunning(worker: WorkerIdentity, command: WorkerCommand) {
    if (this.#slots.get(workerKey(worker))?.entry.supervisor.processId !== undefined)
      this.sendCommand(worker, command)
  }

  /** Also replaces a process that is still starting, but only once, because the computer may just be slow. */
  async restartIfBroken(worker: WorkerIdentity) {
    const slot = this.#slots.get(workerKey(worker))
    if (!slot?.starting) return slot?.entry.supervisor.restartIfBroken()
    if (slot.isSecondStart) return
    slot.isSecondStart = true
    const { supervisor } = slot.entry
    slot.entry = this.#createEntry(worker)
    supervisor.kill()
  }

  async stopWorkersForBrand(brandId: string) {
    log.info(`Stopping and clearing workers for brandId=${brandId}`)
    for (const slot of this.#slots.values()) if (slot.entry.brandId === brandId) this.#remove(slot)
    await this.#untilStopped(entry => entry.brandId === brandId)
  }

  /** Stops every worker. The pool starts none afterwards. */
  async stopAll() {
    this.#isClosed = true
    const count = this.#slots.size
    for (const slot of this.#slots.values()) this.#remove(slot)
    await this.#untilStopped(() => true)
    log.info(`All workers stopped (${count} total)`)
  }

  /** For a forced exit, which cannot wait. */
  killAll() {
    void this.stopAll()
    for (const { supervisor } of this.#stopping.keys()) supervisor.kill()
  }

  get #running() {
    return [...this.#slots.values()].filter(({ starting }) => !starting)
  }

  /** Returns the workers that may end, beginning with the one that has been idle longest. */
  get #idle() {
    return this.#running
      .filter(({ entry }) => this.#options.isIdle(entry))
      .sort((a, b) => a.lastUsedAt - b.lastUsedAt)
  }

  #endIdle(keepIdleMs: number) {
    for (const slot of this.#idle) {
      if (performance.now() - slot.lastUsedAt < keepIdleMs) return
      log.info(`Stopping the idle worker of brand ${slot.entry.brandId}`)
      this.#remove(slot)
    }
  }

  /** Stops the worker that has been idle longest if there are too many. */
  #makeRoom() {
    if (this.#running.length < this.#maxWorkers) return
    const [oldest] = this.#idle
    if (!oldest) throw new AppError('max_workers_reached', '已达到最大工作空间数量限制')
    log.info(`Stopping the idle worker of brand ${oldest.entry.brandId} to make room`)
    this.#remove(oldest)
  }

  #createEntry(worker: WorkerIdentity): WorkerEntry {
    const { userDataDir, ...options } = this.#options
    const { accountId, brandId } = worker
    const location = [userDataDir, accountId, brandId] as const
    const settings = {
      ...worker,
      projectRoot: paths.getBrandDir(userDataDir, brandId),
      checkpointerDbPath: paths.getCheckpointerDbPath(...location),
      storeDbPath: paths.getStoreDbPath(...location),
      screenshotsDir: paths.getScreenshotDir(...location),
      accessTokenFilePath: paths.getAccessTokenPath(userDataDir, accountId),
    }
    log.info(`Creating worker accountId=${accountId} brandId=${brandId}`, settings.projectRoot)

    const supervisor = new AgentRuntimeSupervisor({ ...options, settings })
    supervisor.on('message', message => {
      const slot = this.#slots.get(workerKey(worker))
      if (slot) slot.lastUsedAt = performance.now()
      this.emit('message', worker, message)
    })
    supervisor.on('exit', exit => {
      log[exit.wasRequested ? 'info' : 'warn'](`Worker exited accountId=${accountId} brandId=${brandId}`)
      this.emit('exit', worker, exit)
    })
    return { ...worker, supervisor }
  }

  async #start(slot: Slot): Promise<WorkerEntry> {
    const { entry } = slot
    const { accountId, brandId } = entry
    try {
      await this.#untilStopped(other => workerKey(other) === workerKey(entry))
      mkdirSync(paths.getBrandAgentDir(this.#options.userDataDir, accountId, brandId), { recursive: true })
      await entry.supervisor.start()
    } catch (error) {
      if (entry !== slot.entry) return this.#start(slot)
      this.#remove(slot)
      throw new AppError(
        'runtime_error',
        `Failed to start worker for brand ${brandId}: ${errorMessage(error)}`,
      )
    }
    slot.starting = undefined
    log.info(`Worker ready accountId=${accountId} brandId=${brandId}`)
    return entry
  }

  #remove(slot: Slot) {
    const { entry } = slot
    if (this.#slots.get(workerKey(entry)) !== slot) return
    this.#slots.delete(workerKey(entry))
    const stopped = entry.supervisor.stop().finally(() => this.#stopping.delete(entry))
    this.#stopping.set(entry, stopped)
  }

  #untilStopped(isMeant: (entry: WorkerEntry) => boolean) {
    return Promise.all([...this.#stopping].filter(([entry]) => isMeant(entry)).map(([, stopped]) => stopped))
  }
}

export const workerCrashed = () => new AppError('worker_crashed', 'Worker 进程崩溃')
