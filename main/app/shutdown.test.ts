import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { TestApplication } from '../shell/testing'
import type { Services } from './services'
import { shutDownOnQuit } from './shutdown'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

/** Requests a quit the way the runtime does, with only the given services present. */
function quitWith(own: object) {
  const done: string[] = []
  const note = (name: string) => () => void done.push(name)
  let ask = (_: { preventDefault(): void }) => {}
  const application = {
    on: (event: string, listener: typeof ask) => event === 'beforeQuit' && (ask = listener),
    keepStartsWaiting() {},
    exit: (code: number) => done.push(`exit ${code}`),
  }
  const services = {
    application,
    state: { mainProcessStartTime: 0 },
    closeGuard: { holdsQuit: () => false },
    tracking: { track: note('report'), savePendingEventsSync: note('save'), destroy: note('analytics') },
    auditLogger: { destroy: note('audit') },
    database: {
      backupIfQuick: note('backup'),
      close: note('database'),
      forceCloseForExit: note('database by force'),
    },
    ...own,
  }
  shutDownOnQuit(services as unknown as Services)
  const preventDefault = vi.fn()
  ask({ preventDefault })
  ask({ preventDefault })
  expect(preventDefault).toHaveBeenCalledTimes(2)
  return done
}

test('a failing shutdown step does not prevent the later ones', async () => {
  const fail = () => {
    throw new Error('no')
  }
  const done = quitWith({
    tracking: { track: fail, destroy: fail },
    diskSpaceMonitor: { stop: fail },
    publishClient: { stop: () => Promise.reject(new Error('no')) },
  })
  await vi.advanceTimersByTimeAsync(0)
  expect(done).toEqual(['audit', 'backup', 'database', 'exit 0'])
})

test('a quit ends everything that runs, and the database after all that writes to it', async () => {
  const ended: string[] = []
  const end = (name: string) => () => void ended.push(name)
  quitWith({
    cancelDelayedStart: end('delayed start'),
    knowledgeWatcher: { close: end('watcher') },
    browserHost: { close: async () => void ended.push('page') },
    exportWindows: { destroyAll: end('exports') },
    publishClient: { stop: end('publishing') },
    stopAnalysisPoller: end('analysis'),
    powerSaveManager: { cleanup: end('keep-awake') },
    diskSpaceMonitor: { stop: end('free space') },
    scheduledRuns: { stop: end('tasks') },
    stopPublishStatusTimer: end('article checks'),
    workerPool: { stopAll: end('agents') },
    localService: { stop: end('service') },
    insightReader: { stop: end('dashboards') },
    updateManager: { relaunchIfRestarting: end('relaunch') },
    database: { backupIfQuick: end('backup'), close: end('database') },
  })
  await vi.advanceTimersByTimeAsync(0)
  expect(ended.slice(-2)).toEqual(['database', 'relaunch'])
  expect(ended.slice(0, -2).sort()).toEqual([
    'agents',
    'analysis',
    'article checks',
    'backup',
    'dashboards',
    'delayed start',
    'exports',
    'free space',
    'keep-awake',
    'page',
    'publishing',
    'service',
    'tasks',
    'watcher',
  ])
})

test.each([
  ['linux', 1],
  ['darwin', 0],
])('closing the last window on %s quits %i times', (platform, quits) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform as NodeJS.Platform)
  onTestFinished(() => void vi.restoreAllMocks())
  const application = new TestApplication()
  const quit = vi.spyOn(application, 'quit').mockReturnValue()
  shutDownOnQuit({ application } as unknown as Services)
  application.emit('allWindowsClosed')
  expect(quit).toHaveBeenCalledTimes(quits)
})

test('a hanging shutdown step is given 15 seconds', async () => {
  const killAll = () => done.push('workers by force')
  const done: string[] = quitWith({ workerPool: { stopAll: () => new Promise(() => {}), killAll } })
  await vi.advanceTimersByTimeAsync(14_999)
  expect(done).toEqual(['report', 'save'])
  await vi.advanceTimersByTimeAsync(1)
  expect(done).toEqual(['report', 'save', 'workers by force', 'database by force', 'exit 0'])
})
