import { statfs } from 'node:fs/promises'
import type { DiskSpaceStatus } from '../../common/ipc/requests-system'
import type { Track } from '../../common/usage-events'
import type { Application } from '../../runtime/types'
import { log } from '../base/log'
import { sendToWindow } from '../base/window-events'

type Level = DiskSpaceStatus['level']

const BYTES_PER_MB = 1_048_576
const COOL_DOWN_MS = 24 * 60 * 60 * 1000
const CHECK_INTERVAL_MS = 10 * 60 * 1000
const priority: Record<Level, number> = { SAFE: 0, WARNING: 1, CRITICAL: 2 }

interface UpdateDownloads {
  pauseAutoDownload(): void
  resumeAutoDownload(): void
}

/** Returns the volume's free bytes that are available to an unprivileged user. */
async function measureFreeBytes(path: string) {
  const { bavail, bsize } = await statfs(path)
  return bavail * bsize
}

/** Warns before the volume of the user-data folder is full, and keeps updates from filling it. */
export class DiskSpaceMonitorService {
  readonly #warningBytes = limitFromEnv('VELMORA_DISK_WARNING_LIMIT_MB', 1024)
  readonly #criticalBytes = limitFromEnv('VELMORA_DISK_CRITICAL_LIMIT_MB', 500)
  readonly #target: { name: string; path: string; lastAlertLevel: Level; lastAlertTime: number }
  #timer?: NodeJS.Timeout

  constructor(
    private readonly updates: UpdateDownloads,
    private readonly application: Pick<Application, 'windows'>,
    private readonly track: Track,
    userDataDir: string,
    private readonly measure = measureFreeBytes,
  ) {
    this.#target = { name: 'data', path: userDataDir, lastAlertLevel: 'SAFE', lastAlertTime: 0 }
  }

  start(intervalMs = CHECK_INTERVAL_MS) {
    if (this.#timer) return
    void this.check()
    this.#timer = setInterval(() => void this.check(), intervalMs)
  }

  stop() {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  async getDiskSpaceStatus(): Promise<DiskSpaceStatus[]> {
    const freeBytes = await this.#measureTarget()
    if (freeBytes === undefined) return []
    const { name, path } = this.#target
    return [{ name, path, ...this.#describe(freeBytes) }]
  }

  async check() {
    const target = this.#target
    const freeBytes = await this.#measureTarget()
    if (freeBytes === undefined) return
    const alert = this.#describe(freeBytes)
    if (alert.level === 'SAFE') {
      target.lastAlertLevel = 'SAFE'
      target.lastAlertTime = 0
      this.updates.resumeAutoDownload()
      return
    }
    const hasRisen = priority[alert.level] > priority[target.lastAlertLevel]
    // After a correction of the clock, the last alert may lie in the future.
    if (!hasRisen && Math.abs(Date.now() - target.lastAlertTime) <= COOL_DOWN_MS) return

    target.lastAlertLevel = alert.level
    target.lastAlertTime = Date.now()
    this.updates.pauseAutoDownload()
    this.track('sys_storage_limit_warn', {
      target_name: target.name,
      alert_level: alert.level,
      available_disk_space_bytes: freeBytes,
    })
    sendToWindow(this.application.windows.focused(), 'system:disk-space-alert', alert)
  }

  async #measureTarget(): Promise<number | undefined> {
    const { name, path } = this.#target
    try {
      return await this.measure(path)
    } catch (error) {
      log.error(`[DiskSpaceMonitorService] Error querying disk space for ${name} at ${path}:`, error)
    }
  }

  #describe(freeBytes: number) {
    const level: Level =
      freeBytes < this.#criticalBytes ? 'CRITICAL' : freeBytes < this.#warningBytes ? 'WARNING' : 'SAFE'
    return {
      level,
      titleKey: level === 'CRITICAL' ? 'diskSpace.dataCriticalTitle' : 'diskSpace.dataWarningTitle',
      messageKey: 'diskSpace.dataMessage',
      freeMB: Math.round(freeBytes / BYTES_PER_MB),
    }
  }
}

/** Only leading digits are parsed. A value without any gives a limit that is never reached. */
const limitFromEnv = (variable: string, defaultMB: number) =>
  Number.parseInt(process.env[variable] || String(defaultMB), 10) * BYTES_PER_MB
