import { AppError } from '../../common/app-error'
import { isCronExpression } from '../../common/cron'
import type { CronTask } from '../../common/schemas/cron-tasks'
import { log } from '../base/log'
import type { CronTaskRepo } from '../db/cron-task-repo'

export type ScheduledTask = Pick<
  CronTask,
  'id' | 'cron_expression' | 'task_type' | 'timeout_minutes' | 'last_run_at' | 'status'
>

/** Runs tasks on their schedules. */
export interface TaskScheduler {
  /** Schedules the task, replacing its existing job. */
  startTask(task: ScheduledTask): void
  stopTask(id: string): void
  getScheduledTasks(): { taskId: string; cronExpression: string }[]
}

/**
 * Manages the stored tasks and keeps the scheduler in sync. Until start-up has created the scheduler, tasks are only
 * stored; the scheduler loads all active tasks when it starts.
 */
export class ScheduledTasks {
  constructor(
    private readonly tasks: CronTaskRepo,
    private readonly scheduler: () => TaskScheduler | undefined,
  ) {}

  create(fields: Parameters<CronTaskRepo['create']>[0]): CronTask {
    checkExpression(fields.cron_expression)
    const task = this.tasks.create(fields)
    if (task.status === 'active') this.#start(task, 'create - starting task')
    return task
  }

  /** Stores the default tasks of a new brand. Returns the function that schedules them. */
  createDefaults(brandId: string) {
    const tasks = this.tasks.seedDefaults(brandId).filter(({ status }) => status === 'active')
    return () => tasks.forEach(task => this.#start(task, 'seedDefaults - starting task'))
  }

  update(id: string, fields: Parameters<CronTaskRepo['update']>[1]): CronTask {
    if (fields.cron_expression !== undefined) checkExpression(fields.cron_expression)
    const task = this.tasks.update(id, fields)
    const job = this.#findJob(id)
    if (task.status !== 'active') this.#stop(id, 'update - stopping task')
    else if (!job) this.#start(task, 'update - starting task')
    else if (job.cronExpression !== task.cron_expression)
      this.#start(task, 'update - restarting task with new cron expression')
    return task
  }

  delete(id: string) {
    this.#stop(id, 'delete - stopping task')
    this.tasks.delete(id)
  }

  /** Pauses the brand's tasks and returns how many were active. A run in progress continues. */
  pauseAll(brandId: string): number {
    const active = this.tasks.listByBrandId(brandId).filter(({ status }) => status === 'active')
    for (const { id } of active) {
      this.tasks.update(id, { status: 'paused' })
      this.#stop(id, 'stopAllForBrand - stopping task')
    }
    log.info(`[IPC] cron:stopAllForBrand - ${active.length} tasks paused`)
    return active.length
  }

  #start(task: CronTask, reason: string) {
    const scheduler = this.scheduler()
    if (!scheduler) return
    log.info(`[IPC] cron:${reason}:`, task.id)
    scheduler.startTask(task)
  }

  #stop(id: string, reason: string) {
    if (!this.#findJob(id)) return
    log.info(`[IPC] cron:${reason}:`, id)
    this.scheduler()!.stopTask(id)
  }

  #findJob(id: string) {
    return this.scheduler()
      ?.getScheduledTasks()
      .find(({ taskId }) => taskId === id)
  }
}

function checkExpression(expression: string) {
  if (!isCronExpression(expression)) throw new AppError('validation', '无效的 cron 表达式', { expression })
}
