import { expect, test } from 'vitest'
import type { CronTask } from '../../common/schemas/cron-tasks'
import { fakeMain } from '../testing-bridge'

const { cronTasksApi } = await import('./cron-tasks-api')

const brandId = crypto.randomUUID()
const row = (fields: Partial<CronTask>) =>
  ({ id: 'task', brand_id: brandId, name: '周报', ...fields }) as CronTask

test('lists tasks with their defaults, filtered by status', async () => {
  fakeMain.handle({ 'cron:list': () => [row({ timeout_minutes: null }), row({ status: 'paused' })] })
  expect(await cronTasksApi.listByBrand(brandId)).toHaveLength(2)
  expect(await cronTasksApi.listByBrand(brandId, 'active')).toEqual([
    {
      id: 'task',
      brand_id: brandId,
      name: '周报',
      description: null,
      task_type: 'prompt',
      prompt: null,
      timeout_minutes: 30,
      cron_expression: '',
      is_default: false,
      status: 'active',
      last_run_at: null,
      created_at: undefined,
      updated_at: undefined,
    },
  ])
})

test('a new task is active and may take half an hour', async () => {
  fakeMain.handle({ 'cron:create': () => row({}) })
  const task = { name: '周报', description: '每周', prompt: '写周报', cron_expression: '0 9 * * 1' }
  await cronTasksApi.create(brandId, task)
  expect(fakeMain.calls('cron:create')).toEqual([{ brandId, ...task, timeout_minutes: 30, status: 'active' }])
})

test('an update sends only the given editable fields, empty texts included', async () => {
  fakeMain.handle({ 'cron:update': () => row({}) })
  const changes = { description: '', prompt: undefined, is_default: true }
  await cronTasksApi.update(brandId, 'task', changes)
  expect(fakeMain.calls('cron:update')).toStrictEqual([{ id: 'task', data: { description: '' } }])
})
