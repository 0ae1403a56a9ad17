import type { WorkerIdentity } from '../../../common/agent/messages'
import { AppError } from '../../../common/app-error'
import type { RunPhase } from '../../../common/ipc/events'
import type { WorkerExit } from '../supervisor'
import { type WorkerEntry, workerCrashed, workerKey } from '../worker-pool'

/** One scheduled run that waits for its turn or is running. */
export interface CronRunHandle extends WorkerIdentity {
  threadId: string
  runId: string
  /** The request id of its "run.start", which its `CancelRun` repeats. */
  requestId: string
  abortController: AbortController
  /** Present once the run has begun. A waiting run occupies no process. */
  supervisor?: WorkerEntry['supervisor']
  /** Whether the run has the embedded page to itself, which lasts until it ends. */
  hasPage?: boolean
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
    const run = this.#runs.get(threadId)
    return run && phaseOf(run)
  }

  /** The run whose turn it is, once its agent has started. */
  get running() {
    return [...this.#runs.values()].find(run => run.supervisor)
  }

  hasRunOf(worker: WorkerIdentity) {
    return this.running !== undefined && workerKey(this.running) === workerKey(worker)
  }

  /** Stops a run for the user. Returns the phase that it was in, or undefined when there is no such run. */
  stop(threadId: string) {
    const run = this.#runs.get(threadId)
    if (!run) return undefined
    run.abortController.abort(new AppError('aborted', '任务被用户停止'))
    cancelInWorker(run)
    return phaseOf(run)
  }

  /** Leaves out the running run, which ends with its worker. */
  abortWaiting() {
    for (const { supervisor, abortController } of this.#runs.values())
      if (!supervisor) abortController.abort(new AppError('app_closed', '应用在轮到任务之前退出'))
  }

  abortByWorker(worker: WorkerIdentity, { wasRequested }: Pick<WorkerExit, 'wasRequested'>) {
    const reason = wasRequested ? new AppError('worker_stopped', 'Worker 进程已停止') : workerCrashed()
    if (this.hasRunOf(worker)) this.running?.abortController.abort(reason)
  }
}

const phaseOf = ({ supervisor }: CronRunHandle): RunPhase => (supervisor ? 'running' : 'queuing')

/** Leaves alone what the user has started in the run's conversation. */
export function cancelInWorker({
  supervisor,
  accountId,
  brandId,
  requestId,
  threadId,
  runId,
}: CronRunHandle) {
  if (supervisor?.processId !== undefined)
    supervisor.sendCommand({ type: 'CancelRun', requestId, threadId, runId, accountId, brandId })
}
