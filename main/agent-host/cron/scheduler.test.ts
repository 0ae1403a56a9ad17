import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CronTaskRepo } from '../../db/cron-task-repo'
import { insertBrand, openTestDatabase } from '../../db/testing'
import { ScheduledTasks } from '../scheduled-tasks'
import { CronScheduler, type RunOutcome } from './scheduler'

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 0, 5, 9, 0, 30) }))
afterEach(() => void vi.useRealTimers())
const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * 60_000)

function setUp(execute: () => Promise<RunOutcome | undefined> = async () => undefined) {
  const db = openTestDatabase()
  const brandId = insertBrand(db, 'brand')
  const tasks = new CronTaskRepo(db)
  const fired: string[] = []
  const results: unknown[] = []
  const announced: unknown[] = []
  const scheduler = new CronScheduler({
    tasks,
    track: (name, properties) => void (name === 'sys_cron_task_complete' && results.push(properties)),
    execute: id => {
      fired.push(`${tasks.get(id).name} ${new Date().toTimeString().slice(0, 8)}`)
      return execute()
    },
    onRecorded: () => void announced.push(tasks.list().map(({ last_run_at }) => last_run_at)),
  })
  const task = (name: string, cron_expression: string, fields?: object) =>
    ({ brandId, name, task_type: 'prompt', cron_expression, ...fields }) as const
  return { tasks, scheduler, fired, results, announced, task }
}

test('restores the active tasks without making up missed times, and follows later changes', async () => {
  const { tasks, scheduler, fired, task } = setUp()
  tasks.create(task('missed', '0 9 * * *'))
  tasks.create(task('paused', '* * * * *', { status: 'paused' }))
  tasks.create(task('invalid', 'every minute'))
  tasks.create(task('never', '0 0 31 2 *'))
  const restored = tasks.create(task('restored', '* * * * *'))
  scheduler.start()
  await pass(1)

  const edited = new ScheduledTasks(tasks, () => scheduler)
  edited.update(restored.id, { status: 'paused' })
  const created = edited.create(task('created', '2 * * * *'))
  await pass(1)
  edited.update(created.id, { cron_expression: '4 * * * *' })
  await pass(2)
  scheduler.stop()
  await pass(60)
  expect(fired).toEqual(['restored 09:01:00', 'created 09:02:00', 'created 09:04:00'])
})

test('starts the tasks of one minute in the order in which they were created', async () => {
  const { tasks, scheduler, fired, task } = setUp()
  const names = ['tracking', 'diagnosis', 'report']
  const [tracking, diagnosis] = names.map(name => tasks.create(task(name, '1 9 * * *')))
  scheduler.start()
  for (const { id } of [diagnosis, tracking])
    new ScheduledTasks(tasks, () => scheduler).update(id, { cron_expression: '* * * * *' })
  await pass(1)
  expect(fired).toEqual(names.map(name => `${name} 09:01:00`))
})

test('follows the clock when it is set back', async () => {
  const { tasks, scheduler, fired, task } = setUp()
  vi.setSystemTime(new Date(2027, 0, 5, 9, 0, 30))
  scheduler.startTask(tasks.create(task('daily', '5 9 * * *')))
  await pass(1)
  vi.setSystemTime(new Date(2026, 0, 5, 9, 1, 30))
  await pass(10)
  expect(fired).toEqual(['daily 09:05:00'])
})

test('drops fire times while a run is waiting or going, however long that takes', async () => {
  const outcome = { status: 'timeout', error: '执行超时（1分钟）' }
  const waitThreeMinutes = () => new Promise<any>(resolve => setTimeout(resolve, 3 * 60_000, outcome))
  const { tasks, scheduler, fired, results, task } = setUp(waitThreeMinutes)
  const { id } = tasks.create(task('slow', '*/2 * * * *', { timeout_minutes: 1 }))
  scheduler.start()
  await pass(6)
  expect(fired).toEqual(['slow 09:02:00', 'slow 09:06:00'])
  expect(results).toMatchObject([
    { task_id: id, brand_id: 'brand', status: 'timeout', error_message: outcome.error },
  ])
  expect(tasks.get(id).last_run_at).toBe(new Date(2026, 0, 5, 9, 2).toISOString())
})

test.each([
  [async () => undefined, { status: 'completed', error_message: undefined }],
  [
    async () => ({ status: 'failed', error: 'skipped' }) as const,
    { status: 'failed', error_message: 'skipped' },
  ],
  [() => Promise.reject(new Error('broken')), { status: 'failed', error_message: 'broken' }],
])('records how a run ended, and tells the window that there was one (%#)', async (execute, result) => {
  const { tasks, scheduler, results, announced, task } = setUp(execute)
  scheduler.startTask(tasks.create(task('task', '* * * * *')))
  await pass(1)
  expect(results).toMatchObject([result])
  expect(announced).toEqual([[new Date(2026, 0, 5, 9, 1).toISOString()]])
})
