import { Cron } from 'croner'
import { isCronExpression } from '../../../common/cron'
import { errorMessage } from '../../../common/error-message'
import type { Track } from '../../../common/usage-events'
import { createScopedLogger } from '../../base/log'
import type { CronTaskRepo } from '../../db/cron-task-repo'
import type { ScheduledTask, TaskScheduler } from '../scheduled-tasks'

export interface RunOutcome {
  status: 'completed' | 'timeout' | 'failed'
  error?: string
}

interface Dependencies {
  tasks: CronTaskRepo
  track: Track
  /** A run that returns no outcome counts as completed. */
  execute(taskId: string): Promise<RunOutcome | undefined>
  /** Called when a task's last run has been stored. */
  onRecorded(): void
}

interface Job {
  task: ScheduledTask
  cron: Cron
  /** Fire times before this moment are over. */
  checkedAt: Date
  isRunning: boolean
}

const log = createScopedLogger('CronScheduler')

/** Keeps one job for every active task, in local time. A missed run is not repeated later. */
export class CronScheduler implements TaskScheduler {
  readonly #dependencies: Dependencies
  readonly #jobs = new Map<string, Job>()
  /** Serves all tasks, because timers of their own would run out in a random order. */
  readonly #clock = new Cron(
    '* * * * *',
    { catch: error => log.error('Could not start tasks:', error) },
    () => this.#startDue(),
  )

  constructor(dependencies: Dependencies) {
    this.#dependencies = dependencies
  }

  start() {
    for (const task of this.#dependencies.tasks.list()) this.startTask(task)
    log.info('调度器已启动，当前活跃任务数:', this.#jobs.size)
  }

  /** Runs that are in progress go on. */
  stop() {
    this.#clock.stop()
    for (const id of this.#jobs.keys()) this.stopTask(id)
    log.info('调度器已停止')
  }

  startTask(task: ScheduledTask) {
    const { id, status, cron_expression } = task
    this.stopTask(id)
    if (status !== 'active') return
    if (!isCronExpression(cron_expression)) return log.error('无效的 cron 表达式:', id, cron_expression)
    this.#jobs.set(id, { task, cron: new Cron(cron_expression), checkedAt: new Date(), isRunning: false })
    log.debug('任务已调度:', id, cron_expression)
  }

  stopTask(id: string) {
    if (this.#jobs.delete(id)) log.debug('任务已停止:', id)
  }

  getScheduledTasks() {
    return [...this.#jobs].map(([taskId, { task }]) => ({ taskId, cronExpression: task.cron_expression }))
  }

  /** Starts the tasks that are due, those of the same minute in the order in which they were created. */
  #startDue() {
    const now = new Date()
    const jobs = this.#dependencies.tasks.listOldestFirst().flatMap(({ id }) => this.#jobs.get(id) ?? [])
    const due = jobs.flatMap(job => {
      // A time that was computed earlier would be wrong after the clock or the time zone has been changed.
      const time = job.cron.nextRun(job.checkedAt)
      job.checkedAt = now
      return time && time <= now ? { job, time } : []
    })
    for (const { job } of due.sort((a, b) => Number(a.time) - Number(b.time))) void this.#fire(job)
  }

  async #fire(job: Job) {
    if (job.isRunning) return log.warn('任务上次执行未完成，跳过本次:', job.task.id)
    job.isRunning = true
    try {
      await this.#runAndRecord(job.task)
    } catch (error) {
      log.error('Could not record the run of', job.task.id, error)
    } finally {
      job.isRunning = false
    }
  }

  async #runAndRecord({ id, task_type }: ScheduledTask) {
    const { tasks, track, onRecorded } = this.#dependencies
    const startedAt = new Date()
    const stored = tasks.find(id)
    const identity = {
      task_id: id,
      brand_id: stored?.brand_id ?? '',
      task_type,
      is_default: !!stored?.is_default,
    }
    track('sys_cron_task_execute', { ...identity, trigger_type: 'schedule' })

    const { status, error } = await this.#run(id)
    const durationMs = Date.now() - startedAt.getTime()
    track('sys_cron_task_complete', { ...identity, status, duration_ms: durationMs, error_message: error })
    log[error ? 'error' : 'info']('任务执行结束:', id, status, `耗时: ${durationMs} ms`, error ?? '')
    if (!tasks.find(id)) return
    tasks.update(id, { last_run_at: startedAt.toISOString() })
    onRecorded()
  }

  /** A run may wait for hours before its time limit begins to count, so only the executor ends it. */
  async #run(id: string): Promise<RunOutcome> {
    try {
      return (await this.#dependencies.execute(id)) ?? { status: 'completed' }
    } catch (error) {
      return { status: 'failed', error: errorMessage(error) }
    }
  }
}
