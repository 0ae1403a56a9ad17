import { expect, test } from 'vitest'
import type { CronTask } from '../../common/schemas/cron-tasks'
import { fakeMain } from '../testing-bridge'

const { cronTasksApi } = await import('./cron-tasks-api')

const brandId = crypto.randomUUID()
const row = (fields: Partial<CronTask>) =>
  ({ id: 'task', brand_id: brandId, name: '周报', ...fields }) as CronTask

test('lists tasks with their defaults, filtered by status', async () => {
  fakeMain.handle({ 'cron:list': () => [row({ timeout_minutes: null }), row({ status: 'paused' })] })
  expect(await cronTasksApi.listByBrand(brandId, 'active')).toMatchObject([
    { timeout_minutes: 30, task_type: 'prompt', status: 'active', description: null },
  ])
})

test('an update sends only the given editable fields, empty texts included', async () => {
  fakeMain.handle({ 'cron:update': () => row({}) })
  const changes = { description: '', prompt: undefined, is_default: true }
  await cronTasksApi.update(brandId, 'task', changes)
  expect(fakeMain.calls('cron:update')).toStrictEqual([{ id: 'task', data: { description: '' } }])
})
