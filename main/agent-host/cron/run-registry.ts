import type { WorkerIdentity } from '../../../common/agent/messages'
import { AppError } from '../../../common/app-error'
import type { RunPhase } from '../../../common/ipc/events'
import type { WorkerExit } from '../supervisor'
import { type WorkerEntry, workerCrashed, workerKey } from '../worker-pool'

/** One scheduled run that waits for the browser or is running. */
export interface CronRunHandle {
  threadId: string
  runId: string
  /** The request id of its "run.start", which its `CancelRun` repeats. */
  requestId: string
  entry: WorkerEntry
  abortController: AbortController
  phase: Extract<RunPhase, 'queuing' | 'running'>
}

/** Knows the scheduled runs that are in flight. Each run's executor registers and unregisters it. */
export class CronRunRegistry {
  readonly #runs = new Map<string, CronRunHandle>()

  register(run: CronRunHandle) {
    this.#runs.set(run.threadId, run)
  }

  unregister(threadId: string) {
    this.#runs.delete(threadId)
  }

  getPhase(threadId: string) {
    return this.#runs.get(threadId)?.phase
  }

  hasRunOf(worker: WorkerIdentity) {
    return [...this.#runs.values()].some(({ entry }) => workerKey(entry) === workerKey(worker))
  }

  /** Stops a run for the user. Returns the phase that it was in, or undefined when there is no such run. */
  stop(threadId: string) {
    const run = this.#runs.get(threadId)
    run?.abortController.abort(new AppError('aborted', '任务被用户停止'))
    if (run?.phase === 'running') cancelInWorker(run)
    return run?.phase
  }

  abortByWorker(worker: WorkerIdentity, { wasRequested }: Pick<WorkerExit, 'wasRequested'>) {
    const reason = wasRequested ? new AppError('worker_stopped', 'Worker 进程已停止') : workerCrashed()
    for (const { entry, abortController } of this.#runs.values())
      if (workerKey(entry) === workerKey(worker)) abortController.abort(reason)
  }
}

/** Leaves alone what the user has started in the run's conversation. */
export function cancelInWorker({ entry, requestId, threadId, runId }: CronRunHandle) {
  const { supervisor, ...worker } = entry
  if (supervisor.processId !== undefined)
    supervisor.sendCommand({ type: 'CancelRun', requestId, threadId, runId, ...worker })
}
