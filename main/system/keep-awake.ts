import { readFileSync } from 'node:fs'
import { AppError } from '../../common/app-error'
import { replaceFile } from '../../common/files'
import type { Application, Off } from '../../runtime/types'
import { log } from '../base/log'
import { getPowerSaveConfigPath } from '../base/user-data'

/** Manages the user's setting that keeps the display awake. The setting persists across restarts. */
export class PowerSaveBlockerManager {
  #enabled = false
  #stopBlocker?: Off
  /** Changes are applied in sequence, because starting a blocker takes time. */
  #lastChange: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly application: Pick<Application, 'blockDisplaySleep'>,
    private readonly userDataDir: string,
  ) {}

  init() {
    return this.#afterOthers(async () => {
      this.#enabled = this.#readConfig() && (await this.#startBlocker())
      log.info(`[PowerSaveBlockerManager] init, enabled=${this.#enabled}`)
    })
  }

  getEnabled() {
    return this.#enabled
  }

  setEnabled(enabled: boolean) {
    return this.#afterOthers(async () => {
      if (enabled === this.#enabled) return
      if (enabled && !(await this.#startBlocker()))
        throw new AppError('internal', 'Failed to start power save blocker')
      this.#enabled = enabled
      this.#writeConfig()
      if (!enabled) this.#releaseBlocker()
      log.info(`[PowerSaveBlockerManager] setEnabled=${enabled}`)
    })
  }

  /** Lets the display sleep again. The saved setting is restored at the next start. */
  cleanup() {
    return this.#afterOthers(async () => this.#releaseBlocker())
  }

  #afterOthers(change: () => Promise<void>) {
    const done = this.#lastChange.then(change)
    this.#lastChange = done.catch(() => {})
    return done
  }

  async #startBlocker(): Promise<boolean> {
    try {
      this.#stopBlocker ??= await this.application.blockDisplaySleep()
      return true
    } catch (error) {
      log.error('[PowerSaveBlockerManager] Failed to start blocker:', error)
      return false
    }
  }

  #releaseBlocker() {
    const stop = this.#stopBlocker
    this.#stopBlocker = undefined
    try {
      stop?.()
    } catch (error) {
      log.error('[PowerSaveBlockerManager] Failed to stop blocker:', error)
    }
  }

  #readConfig(): boolean {
    try {
      return JSON.parse(readFileSync(getPowerSaveConfigPath(this.userDataDir), 'utf8')).enabled === true
    } catch {
      return false
    }
  }

  #writeConfig() {
    try {
      replaceFile(getPowerSaveConfigPath(this.userDataDir), JSON.stringify({ enabled: this.#enabled }))
    } catch (error) {
      log.error('[PowerSaveBlockerManager] Failed to write config:', error)
    }
  }
}
