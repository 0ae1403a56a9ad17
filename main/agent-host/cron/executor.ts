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
import { createScopedLogger } from '../../base/log'
import { getAccessTokenPath, getRefreshTokenPath } from '../../base/user-data'
import type { Broadcast } from '../../base/window-events'
import type { BrandRepo } from '../../db/brand-repo'
import type { CronTaskRepo } from '../../db/cron-task-repo'
import type { PlatformRepo } from '../../db/platform-repo'
import type { AgentWorkerPool } from '../worker-pool'
import type { BrowserOccupancyQueue } from './browser-lease'
import { type CronRunHandle, type CronRunRegistry, cancelInWorker } from './run-registry'
import { type RunOutcome, timedOut, timeoutMinutesOf } from './scheduler'

/** How long a timed-out run may take to stop before the next run gets the browser. */
const WIND_DOWN_MS = 10_000
const NETWORK_PAUSE_MS = 3000
const NETWORK_PAUSES = 40
const TIMEOUT_CODES = ['browser_acquire_timeout', 'run_timeout']

interface Dependencies {
  userDataDir: string
  tasks: CronTaskRepo
  brands: BrandRepo
  platforms: PlatformRepo
  pool: AgentWorkerPool
  lease: BrowserOccupancyQueue
  registry: CronRunRegistry
  broadcast: Broadcast
}

const log = createScopedLogger('CronExecutor')

/** Turns one fire time of a task into one conversation with the brand's agent, while it holds the browser. */
export class CronExecutor {
  readonly #dependencies: Dependencies

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  /** Resolves when the run has ended or was skipped. Never rejects. */
  async executeTask(taskId: string): Promise<RunOutcome> {
    const { tasks, brands, platforms } = this.#dependencies
    try {
      const task = tasks.find(taskId)
      if (!task) throw new Error('任务不存在')
      const brand = brands.find(task.brand_id)
      if (!brand || brand.status === 'archived') throw new Error('品牌不存在或已归档，本次任务已跳过')
      if (task.is_default && isPracticeBrand(brand) && hasPracticeEnded(platforms.listTrackable()))
        throw new Error('练习已经结束，练习品牌的内置任务不再执行')
      log.info('开始执行任务:', taskId, '类型:', task.task_type)
      await this.#runInConversation(task)
      return { status: 'completed' }
    } catch (error) {
      log.error('任务异常:', taskId, errorMessage(error))
      const isTimeUp = error instanceof AppError && TIMEOUT_CODES.includes(error.code)
      return { status: isTimeUp ? 'timeout' : 'failed', error: errorMessage(error) }
    }
  }

  /** Adds a conversation for the run to the account's list, which also keeps the reason if the run fails. */
  async #runInConversation(task: CronTask) {
    const { userDataDir, pool } = this.#dependencies
    const brandId = task.brand_id
    const accountId = findSignedInAccount(userDataDir) ?? 'system'
    const chats = new ChatIndexRepo(userDataDir, accountId)
    const { threadId } = chats.create({ title: task.name, brandId, source: 'cron' })
    this.#announceChats()
    try {
      await this.#execute(task, {
        threadId,
        runId: randomUUID(),
        requestId: randomUUID(),
        entry: await pool.getOrCreateWorker({ accountId, brandId }),
        abortController: new AbortController(),
        phase: 'queuing',
      })
    } catch (error) {
      chats.setRunError(threadId, describeFailure(error))
      throw error
    } finally {
      this.#announceChats()
    }
  }

  async #execute(task: CronTask, run: CronRunHandle) {
    const { lease, registry, broadcast, userDataDir } = this.#dependencies
    const { threadId, entry } = run
    const { signal } = run.abortController
    registry.register(run)
    broadcast('cron:runPhaseChanged', { threadId, phase: 'queuing' })
    try {
      await untilServiceIsReachable(userDataDir, entry.accountId, signal)
      await lease.acquire(
        { ownerId: threadId, brandId: task.brand_id },
        timeoutMinutesOf(task) * 60_000,
        signal,
      )
      signal.throwIfAborted()
      run.phase = 'running'
      broadcast('cron:runPhaseChanged', { threadId, phase: 'running' })
      await runAgent(task, run)
    } finally {
      lease.release(threadId)
      registry.unregister(threadId)
      broadcast('cron:runPhaseChanged', { threadId, phase: signal.aborted ? 'aborted' : 'finished' })
    }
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

/** Starts the agent and waits for its end. A run whose time is up is stopped, so that it leaves the page alone. */
async function runAgent(task: CronTask, run: CronRunHandle) {
  const minutes = timeoutMinutesOf(task)
  const listening = new AbortController()
  const timeUp = new Error('The run took too long')
  const ended = untilEnded(run, listening.signal)
  const waitForEnd = (ms: number) => within(ms, untilAborted(ended, run.abortController.signal), () => timeUp)
  try {
    run.entry.supervisor.sendCommand(startCommand(task, run))
    await waitForEnd(minutes * 60_000)
  } catch (error) {
    if (error !== timeUp) throw error
    log.error('任务执行超时:', task.id, '超时:', minutes, '分钟')
    cancelInWorker(run)
    await waitForEnd(WIND_DOWN_MS).catch(() => log.warn('The worker did not confirm the stop of', task.id))
    throw new AppError('run_timeout', timedOut(minutes).error!)
  } finally {
    listening.abort()
  }
}

/** The worker replies to a scheduled "run.start" when the run has ended, with success even when the run failed. */
function untilEnded({ entry: { supervisor }, runId, requestId }: CronRunHandle, until: AbortSignal) {
  return new Promise<void>((resolve, reject) => {
    let failure: AppError | undefined
    const listener = (message: WorkerMessage) => {
      const event = message.type === 'AppEvent' ? message.event : undefined
      if (event?.type === 'ThreadRunChanged' && event.runId === runId && event.status === 'failed')
        failure = new AppError('run_failed', 'Agent 执行失败', { cause: event.error })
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

function startCommand(task: CronTask, { entry, threadId, runId, requestId }: CronRunHandle): WorkerRequest {
  const { accountId, brandId } = entry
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
