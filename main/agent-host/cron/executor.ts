import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import type { WorkerMessage, WorkerRequest } from '../../../common/agent/messages'
import { formatStructuredError } from '../../../common/agent/structured-error'
import { AppError } from '../../../common/app-error'
import { errorMessage } from '../../../common/error-message'
import { hasPracticeEnded, isPracticeBrand } from '../../../common/practice'
import type { CronTask } from '../../../common/schemas/cron-tasks'
import { fieldsOf, textOrUndefined } from '../../../common/unknown-values'
import { untilAborted } from '../../../common/until-aborted'
import { within } from '../../../common/within'
import { getActiveAccountId } from '../../accounts/active-account'
import { ChatIndexRepo } from '../../accounts/chat-index'
import { getUsableAccessToken } from '../../accounts/token-refresh'
import { TokenStore } from '../../accounts/token-store'
import { AsyncSemaphore } from '../../base/async-semaphore'
import { createScopedLogger } from '../../base/log'
import { getAccessTokenPath, getRefreshTokenPath } from '../../base/user-data'
import type { Broadcast } from '../../base/window-events'
import type { BrandRepo } from '../../db/brand-repo'
import type { CronTaskRepo } from '../../db/cron-task-repo'
import type { PlatformRepo } from '../../db/platform-repo'
import type { AgentWorkerPool, WorkerEntry } from '../worker-pool'
import { type CronRunHandle, type CronRunRegistry, cancelInWorker } from './run-registry'
import type { RunOutcome } from './scheduler'

/** The runs of many brands can be due at the same minute. */
const MAX_WAIT_MS = 12 * 60 * 60_000
/** How long a timed-out run may take to stop before the next run begins. */
const WIND_DOWN_MS = 10_000
const DEFAULT_TIMEOUT_MINUTES = 30
const NETWORK_PAUSE_MS = 3000
const NETWORK_PAUSES = 40
const TIMEOUT_CODES = ['browser_acquire_timeout', 'run_timeout']

interface Dependencies {
  userDataDir: string
  tasks: CronTaskRepo
  brands: BrandRepo
  platforms: PlatformRepo
  pool: AgentWorkerPool
  registry: CronRunRegistry
  broadcast: Broadcast
  /** Called when a run that had the embedded page to itself has ended. */
  onPageReleased(): void
}

type RunningRun = CronRunHandle & WorkerEntry

const log = createScopedLogger('CronExecutor')

/** Turns one fire time of a task into one conversation with the brand's agent. The runs take turns. */
export class CronExecutor {
  readonly #dependencies: Dependencies
  readonly #turns = new AsyncSemaphore(1)

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Resolves when the run has ended or was skipped. Never rejects. */
  async executeTask(taskId: string): Promise<RunOutcome> {
    try {
      const task = this.#findDue(taskId)
      log.info('开始执行任务:', taskId, '类型:', task.task_type)
      await this.#runInConversation(task)
      return { status: 'completed' }
    } catch (error) {
      log.error('任务异常:', taskId, errorMessage(error))
      const isTimeUp = error instanceof AppError && TIMEOUT_CODES.includes(error.code)
      return { status: isTimeUp ? 'timeout' : 'failed', error: errorMessage(error) }
    }
  }

  /** Returns the task as it is stored now, and throws if it must not run any more. */
  #findDue(taskId: string) {
    const { tasks, brands, platforms } = this.#dependencies
    const skip = (reason: string) => new AppError('task_skipped', reason)
    const task = tasks.find(taskId)
    if (task?.status !== 'active') throw skip('任务不存在或已暂停')
    const brand = brands.find(task.brand_id)
    if (!brand || brand.status === 'archived') throw skip('品牌不存在或已归档，本次任务已跳过')
    if (task.is_default && isPracticeBrand(brand) && hasPracticeEnded(platforms.listTrackable()))
      throw skip('练习已经结束，练习品牌的内置任务不再执行')
    return task
  }

  /** Adds a conversation for the run to the account's list, which also keeps the reason if the run fails. */
  async #runInConversation({ id, name, brand_id: brandId }: CronTask) {
    const { userDataDir } = this.#dependencies
    const accountId = findSignedInAccount(userDataDir) ?? 'system'
    const chats = new ChatIndexRepo(userDataDir, accountId)
    const { threadId } = chats.create({ title: name, brandId, source: 'cron' })
    this.#announceChats()
    try {
      await this.#execute(id, {
        accountId,
        brandId,
        threadId,
        runId: randomUUID(),
        requestId: randomUUID(),
        abortController: new AbortController(),
      })
    } catch (error) {
      chats.setRunError(threadId, describeFailure(error))
      throw error
    } finally {
      this.#announceChats()
    }
  }

  async #execute(taskId: string, run: CronRunHandle) {
    const { registry, broadcast, onPageReleased, userDataDir, pool } = this.#dependencies
    const { threadId, accountId, abortController } = run
    const { signal } = abortController
    registry.register(run)
    broadcast('cron:runPhaseChanged', { threadId, phase: 'queuing' })
    try {
      await this.#waitForTurn(threadId, signal)
      // The user may have changed or deleted the task in the meantime.
      const task = this.#findDue(taskId)
      await untilServiceIsReachable(userDataDir, accountId, signal)
      const running = Object.assign(run, await untilAborted(pool.getOrCreateWorker(run), signal))
      broadcast('cron:runPhaseChanged', { threadId, phase: 'running' })
      await runAgent(task, running)
    } finally {
      registry.unregister(threadId)
      if (run.hasPage) onPageReleased()
      broadcast('cron:runPhaseChanged', { threadId, phase: signal.aborted ? 'aborted' : 'finished' })
      this.#turns.release(threadId)
    }
  }

  async #waitForTurn(threadId: string, signal: AbortSignal) {
    // Stored conversations keep this code, which dates from when the runs were queuing for the browser.
    const timeoutError = () => new AppError('browser_acquire_timeout', '排队超时')
    await within(MAX_WAIT_MS, untilAborted(this.#turns.acquire(threadId), signal), timeoutError)
  }

  #announceChats() {
    this.#dependencies.broadcast('agent:app-event', { type: 'DomainDataSynced', domain: 'chats' })
  }
}

function findSignedInAccount(userDataDir: string) {
  const accountId = getActiveAccountId(userDataDir)
  // A refused access token is deleted before there is a new one.
  const isSignedIn = [getAccessTokenPath, getRefreshTokenPath].some(
    pathOf => accountId && existsSync(pathOf(userDataDir, accountId)),
  )
  return isSignedIn ? accountId : undefined
}

/**
 * Waits for the network, which takes a moment when the computer has just woken up, and renews the account's token. If
 * the network stays away for minutes, the run begins anyway and reports why it fails.
 */
async function untilServiceIsReachable(userDataDir: string, accountId: string, signal: AbortSignal) {
  const tokenStore = new TokenStore(userDataDir, accountId)
  for (let pauses = 0; pauses < NETWORK_PAUSES; pauses++) {
    const token = await getUsableAccessToken({ accountId, tokenStore })
    // A refused refresh token has been deleted.
    if (token || !tokenStore.getRefreshToken()) return
    await untilAborted(delay(NETWORK_PAUSE_MS), signal)
  }
}

/**
 * Starts the agent and waits for its end. A run whose time is up is stopped, so that it leaves the page alone. Pauses
 * between the attempts of a model request don't count.
 */
async function runAgent(task: CronTask, run: RunningRun) {
  const minutes = task.timeout_minutes ?? DEFAULT_TIMEOUT_MINUTES
  const listening = new AbortController()
  const timeUp = new Error('The run took too long')
  let pausedMs = 0
  const ended = untilEnded(run, listening.signal, ms => (pausedMs += ms))
  const waitForEnd = (ms: number) => within(ms, untilAborted(ended, run.abortController.signal), () => timeUp)
  const waitWithPauses = (ms: number): Promise<void> =>
    waitForEnd(ms).catch(error => {
      if (error !== timeUp || !pausedMs) throw error
      const extraMs = pausedMs
      pausedMs = 0
      return waitWithPauses(extraMs)
    })
  try {
    run.supervisor.sendCommand(startCommand(task, run))
    await waitWithPauses(minutes * 60_000)
  } catch (error) {
    if (error !== timeUp) throw error
    log.error('任务执行超时:', task.id, '超时:', minutes, '分钟')
    cancelInWorker(run)
    await waitForEnd(WIND_DOWN_MS).catch(() => log.warn('The worker did not confirm the stop of', task.id))
    throw new AppError('run_timeout', `执行超时（${minutes}分钟）`)
  } finally {
    listening.abort()
  }
}

/** The worker replies to a scheduled "run.start" when the run has ended, with success even when the run failed. */
function untilEnded(
  { supervisor, runId, requestId }: RunningRun,
  until: AbortSignal,
  onPause: (ms: number) => void,
) {
  return new Promise<void>((resolve, reject) => {
    let failure: AppError | undefined
    const listener = (message: WorkerMessage) => {
      const event = message.type === 'AppEvent' ? message.event : undefined
      if (event?.type === 'ThreadRunChanged' && event.runId === runId && event.status === 'failed')
        failure = new AppError('run_failed', 'Agent 执行失败', { cause: event.error })
      if (message.type === 'RuntimeMetrics' && message.payload.type === 'llm_retry')
        onPause(message.payload.delayMs)
      if (message.type !== 'CommandResult' || message.requestId !== requestId) return
      if (!message.ok) failure = new AppError(message.error.code, message.error.message)
      if (failure) reject(failure)
      else resolve()
    }
    supervisor.on('message', listener)
    until.addEventListener('abort', () => supervisor.off('message', listener))
  })
}

/** Prefers the agent's own words for a failed run. */
function describeFailure(error: unknown) {
  const { code = '', details } = fieldsOf(error)
  const message = errorMessage(error).replace(/\s+/g, ' ')
  return textOrUndefined(details?.cause) ?? formatStructuredError({ name: 'AppError', code, message })
}

function startCommand(task: CronTask, run: CronRunHandle): WorkerRequest {
  const { accountId, brandId, threadId, runId, requestId } = run
  const params = {
    input: { messages: [{ role: 'user', content: task.prompt ?? '' }] },
    config: {
      configurable: {
        thread_id: threadId,
        brand_id: brandId,
        trigger_source: 'cron_job',
        task_name: task.name,
        run_id: runId,
      },
    },
  }
  const payload = { type: 'run.start', threadId, params }
  return { type: 'TransportRequest', requestId, method: 'run.start', threadId, brandId, accountId, payload }
}
