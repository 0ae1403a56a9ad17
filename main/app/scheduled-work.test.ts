import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TestApplication } from '../shell/testing'
import { startScheduledWork } from './scheduled-work'
import type { Services } from './services'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
const passMinutes = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * 60_000)

test('all background work is repeated at least every half hour, and the user is told once that the disk is full', async () => {
  const application = new TestApplication()
  const done: string[] = []
  const note = (name: string) => async () => void done.push(name)
  let backup: string | undefined
  const services = {
    application,
    database: { backup: () => note('backup')().then(() => backup) },
    searches: { workflowSync: { syncAll: note('workflows') } },
    publishStatusChecker: { checkAll: note('articles') },
    scheduledRuns: {
      scheduler: {
        start() {
          done.push('tasks')
          throw new Error('One task is broken')
        },
      },
    },
  } as unknown as Services
  startScheduledWork(services)
  await passMinutes(1)
  expect(done.sort()).toEqual(['articles', 'backup', 'tasks', 'workflows'])
  done.length = 0
  await passMinutes(30)
  expect([...new Set(done)].sort()).toEqual(['articles', 'backup', 'workflows'])
  expect(application.messages).toEqual([])

  backup = 'lacks-space'
  await passMinutes(60)
  expect(application.messages).toMatchObject([{ title: '数据没有备份' }])
})
