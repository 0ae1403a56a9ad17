/*
 * Fills a test database with 1000 cron tasks, then times the scheduler's start and, for
 * comparison, the mere listing of the tasks.
 */
import { CronScheduler } from '../main/agent-host/cron/scheduler'
import { log } from '../main/base/log'
import { CronTaskRepo } from '../main/db/cron-task-repo'
import { insertBrand, openTestDatabase } from '../main/db/testing'
import { fastest } from './support/figures'
import { report } from './support/report'

const TASKS = 1000

/** The scheduler's start. */
export default function restoreTasks() {
  log.transports.console.level = false
  const db = openTestDatabase()
  const brandId = insertBrand(db, 'brand')
  const tasks = new CronTaskRepo(db)
  // Minute, hour and weekday vary with the index: task 61 gets `1 13 * * 5`. The pattern repeats
  // after 840 tasks.
  for (let i = 0; i < TASKS; i++)
    tasks.create({
      brandId,
      name: `任务${i}`,
      task_type: 'prompt',
      cron_expression: `${i % 60} ${i % 24} * * ${i % 7}`,
    })

  const scheduler = new CronScheduler({ tasks, track() {}, execute: async () => undefined, onRecorded() {} })
  // A single run, because a second one would call `start` on a scheduler that is already running.
  report(`restoring ${TASKS} active tasks`, `${fastest(() => scheduler.start(), 1).toFixed(0)} ms`)
  scheduler.stop()
  report('reading their rows', `${fastest(() => tasks.list()).toFixed(0)} ms`)
}
