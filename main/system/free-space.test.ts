import { tmpdir } from 'node:os'
import { afterEach, expect, test, vi } from 'vitest'
import type { Application } from '../../runtime/types'
import { DiskSpaceMonitorService } from './free-space'

const MB = 1_048_576
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

function makeMonitor(measure?: () => Promise<number>) {
  const alerts: { level: string; titleKey: string; freeMB: number }[] = []
  const tracked: unknown[] = []
  let downloads = true
  const monitor = new DiskSpaceMonitorService(
    { pauseAutoDownload: () => void (downloads = false), resumeAutoDownload: () => void (downloads = true) },
    {
      windows: { focused: () => ({ send: (_: string, alert: any) => alerts.push(alert) }) },
    } as unknown as Application,
    (_, properties) => tracked.push(properties),
    tmpdir(),
    measure,
  )
  return { monitor, alerts, tracked, downloads: () => downloads }
}

test('alerts when the level rises and again a day later; updates wait until there is enough space', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  let freeMB = 0
  const { monitor, alerts, tracked, downloads } = makeMonitor(async () => freeMB * MB)
  const hour = 60 * 60 * 1000
  const steps: [mb: number, hoursLater: number, alert: string | undefined, downloads: boolean][] = [
    [800, 0, 'WARNING', false],
    [400, 0, 'CRITICAL', false],
    [800, 1, undefined, false],
    [2048, 0, undefined, true],
    [1023, 0, 'WARNING', false],
    [500, 23, undefined, false],
    [500, 2, 'WARNING', false],
    [500, -48, 'WARNING', false], // The computer's clock was fast and has been corrected.
  ]
  for (const [mb, hoursLater, alert, mayDownload] of steps) {
    freeMB = mb
    vi.setSystemTime(Date.now() + hoursLater * hour)
    await monitor.check()
    expect([alerts.splice(0).map(({ level }) => level), downloads()]).toEqual([
      alert ? [alert] : [],
      mayDownload,
    ])
  }
  expect(tracked).toHaveLength(5)
  expect(tracked[1]).toEqual({
    target_name: 'data',
    alert_level: 'CRITICAL',
    available_disk_space_bytes: 400 * MB,
  })
})

test('limits come from the environment; the real volume is measured', async () => {
  vi.stubEnv('VELMORA_DISK_WARNING_LIMIT_MB', '999999999MB')
  vi.stubEnv('VELMORA_DISK_CRITICAL_LIMIT_MB', 'none')
  const [status] = await makeMonitor().monitor.getDiskSpaceStatus()
  expect(status).toMatchObject({ name: 'data', path: tmpdir(), level: 'WARNING' })
  expect(status.freeMB).toBeGreaterThan(0)
})

test('a volume that cannot be measured changes nothing', async () => {
  const { monitor, alerts } = makeMonitor(async () => {
    throw new Error('gone')
  })
  await monitor.check()
  expect([alerts, await monitor.getDiskSpaceStatus()]).toEqual([[], []])
})
