import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { log } from '../base/log'
import { getCheckpointerDbPath, getScreenshotDir } from '../base/user-data'
import { removeOldScreenshots } from '../search/failure-pictures'
import { TestApplication } from '../shell/testing'
import { startAfterFirstScreen, startScheduledWork } from './scheduled-work'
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
    userDataDir: temporaryFolder(),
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

test('screenshots are deleted after a month, and nothing else is', async () => {
  const userDataDir = temporaryFolder()
  const folder = getScreenshotDir(userDataDir, 'account', 'brand')
  const write = (path: string, ageInDays: number) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, '')
    const time = Date.now() / 1000 - ageInDays * 86_400
    utimesSync(path, time, time)
    return path
  }
  const kept = [
    write(join(folder, 'recent.png'), 29),
    write(getCheckpointerDbPath(userDataDir, 'account', 'brand'), 400),
  ]
  const old = write(join(folder, 'old.png'), 31)
  const database = { backup: async () => undefined }
  startScheduledWork({ application: new TestApplication(), userDataDir, database } as unknown as Services)
  await expect.poll(() => existsSync(old)).toBe(false)
  expect(kept.filter(existsSync)).toEqual(kept)
})

test('nothing is reported while no account has a folder yet', async () => {
  const warned = vi.spyOn(log, 'warn')
  await removeOldScreenshots(temporaryFolder())
  expect(warned).not.toHaveBeenCalled()
})

test('background work begins step by step after the first screen, and no step follows a quit', () => {
  const services = {} as Services
  const begun: number[] = []
  startAfterFirstScreen(
    services,
    [1, 2, 3].map(step => () => begun.push(step)),
  )
  vi.advanceTimersByTime(1000)
  expect(begun).toEqual([])
  vi.advanceTimersByTime(1000)
  expect(begun).toEqual([1])
  vi.advanceTimersByTime(1000)
  services.cancelDelayedStart!()
  vi.advanceTimersByTime(60_000)
  expect(begun).toEqual([1, 2])
})
