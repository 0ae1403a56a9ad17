import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../common/app-error'
import { describeFetchFailure } from '../../common/fetch-failure'
import type { UpdateStatus } from '../../common/ipc/requests-system'
import { setting } from '../../common/settings'
import {
  isNewerVersion,
  UPDATE_SERVER_PATH,
  type UpdateFeed,
  updateFeedFolder,
} from '../../common/update-feed'
import type { Track } from '../../common/usage-events'
import type { Application, AppWindow } from '../../runtime/types'
import { log } from '../base/log'
import type { ProcessState } from '../base/process-state'
import { sendToWindow } from '../base/window-events'
import { downloadArchive, isIntact, keepEnvFiles, unpackArchive } from './update-archive'
import { readFeed, updateServerAddress } from './update-server'

interface UpdateCheck {
  available: boolean
  version?: string
  notes?: UpdateFeed['notes']
}

const CACHE_FOLDER = 'velmora-updater'
const INVALID_ADDRESS = '更新服务器地址未配置或无效，请检查 VELMORA_UPDATE_URL 环境变量。'

/** Finds and downloads newer versions and restarts into them. It reports each step to the main window. */
export class UpdateManager {
  #status: UpdateStatus = { status: 'idle' }
  #window?: AppWindow
  #autoDownload = true
  #checking?: Promise<UpdateCheck>
  #downloading?: Promise<void>
  #restarting?: Promise<void>
  #downloaded?: { archive: string; feed: UpdateFeed }
  /** The folder of an unpacked version that is ready to replace the application. */
  #unpacked?: string

  readonly #cacheFolder: string
  /** Set only in a development run with a configured update server. Other development runs do not update. */
  readonly #developmentConfig?: string

  constructor(
    private readonly application: Application,
    private readonly track: Track,
    private readonly state: ProcessState,
    userDataDir: string,
    private readonly localServiceUrl: string | undefined,
  ) {
    this.#cacheFolder = join(userDataDir, CACHE_FOLDER)
    if (!application.isPackaged && setting('updateUrl')) {
      this.#developmentConfig = join(application.appPath, 'dev-app-update.yml')
      writeDevelopmentConfig(this.#developmentConfig, setting('updateUrl'))
    }
  }

  init(window: AppWindow) {
    this.#window = window
  }

  getStatus(): UpdateStatus {
    return this.#status
  }

  pauseAutoDownload() {
    if (!this.#autoDownload) return
    log.info('[UpdateManager] Pausing auto download due to disk space warning/critical limit.')
    this.#autoDownload = false
  }

  resumeAutoDownload() {
    if (this.#autoDownload) return
    log.info('[UpdateManager] Resuming auto download as disk space returns to safe levels.')
    this.#autoDownload = true
  }

  checkForUpdates(): Promise<UpdateCheck> {
    this.#checking ??= this.#check().finally(() => {
      this.#checking = undefined
    })
    return this.#checking
  }

  /**
   * Prepares the downloaded version and requests a quit, which the user can still cancel. Impatient users ask several
   * times, and a second unpacking would damage the folder that is about to replace the application.
   */
  restartAndInstall(): Promise<void> {
    this.#restarting ??= this.#restart().finally(() => {
      this.#restarting = undefined
    })
    return this.#restarting
  }

  async #restart() {
    log.info('[UpdateManager] Restarting application to install update...')
    if (!this.application.isPackaged)
      log.info('[UpdateManager] App is not packaged. Simulating restart by relaunching.')
    else if (!this.state.isRestartingForUpdate) await this.#unpack()
    this.state.isRestartingForUpdate = true
    this.application.quit()
  }

  /** Runs as the last shutdown step, after everything else has stopped. */
  relaunchIfRestarting() {
    if (!this.state.isRestartingForUpdate) return
    this.state.isRestartingForUpdate = false
    this.application.relaunch(this.#unpacked)
  }

  async #check(): Promise<UpdateCheck> {
    log.info('[UpdateManager] Checking for updates...')
    if (!this.application.isPackaged && !this.#developmentConfig) {
      log.info('[UpdateManager] Skip update check: App is not packaged and dev update config is not forced.')
      return { available: false }
    }
    const server = updateServerAddress(this.#configuredAddress())
    if (!server) {
      log.error('[UpdateManager] Update check failed:', INVALID_ADDRESS)
      throw new AppError('update_error', INVALID_ADDRESS)
    }
    try {
      return await this.#askServer(server, updateFeedFolder(process.platform, process.arch))
    } catch (error) {
      log.error('[UpdateManager] Update check failed:', error)
      this.#fail(error)
      throw new AppError('update_error', checkFailureMessage(error), undefined, { cause: error })
    }
  }

  async #askServer(server: string, folder: string): Promise<UpdateCheck> {
    log.info(`[UpdateManager] Dynamic feed URL configured: ${server}${folder}/`)
    this.#setStatus({ ...this.#status, status: 'checking' })
    this.track('sys_auto_update_flow', { step: 'check_start', target_version: '' })

    const feed = await readFeed(server, folder, new URL(server).origin === this.localServiceUrl)
    const available = feed !== undefined && isNewerVersion(feed.version, this.application.version)
    log.info(`[UpdateManager] Update check result: available=${available}, version=${feed?.version}`)
    if (available) {
      log.info(`[UpdateManager] Update available: version=${feed.version}`)
      // A running download goes on reporting its progress.
      if (!this.#downloading) {
        this.#setStatus({ status: 'available', ...describe(feed) })
        this.track('sys_auto_update_flow', { step: 'downloading', target_version: feed.version })
        if (this.#autoDownload) this.#download(feed, `${server}${folder}/${feed.archive}`)
      }
    } else {
      log.info('[UpdateManager] Update not available. Already up to date.')
      this.#setStatus({ status: 'up-to-date' })
      // No update is waiting to be installed, so delete the leftovers of earlier ones.
      rm(this.#cacheFolder, { recursive: true, force: true }).catch(() => {})
    }
    return { available, version: feed?.version, notes: feed?.notes }
  }

  #download(feed: UpdateFeed, url: string) {
    this.#downloading = this.#fetchUpdate(feed, url).finally(() => {
      this.#downloading = undefined
    })
  }

  async #fetchUpdate(feed: UpdateFeed, url: string) {
    try {
      const archive = await downloadArchive(url, feed, this.#cacheFolder, progress => {
        const percent = Math.floor(progress)
        if (this.#status.status === 'downloading' && this.#status.percent === percent) return
        log.info(`[UpdateManager] Download progress: ${percent}%`)
        this.#setStatus({ ...this.#status, status: 'downloading', percent })
      })
      this.#downloaded = { archive, feed }
      log.info(`[UpdateManager] Update downloaded: version=${feed.version}`)
      this.#setStatus({ status: 'downloaded', ...describe(feed) })
      this.track('sys_auto_update_flow', { step: 'downloaded', target_version: feed.version })
    } catch (error) {
      this.#fail(error)
    }
  }

  async #unpack() {
    if (!this.#downloaded) throw new AppError('update_error', '更新尚未下载完成，请先检查更新。')
    const { archive, feed } = this.#downloaded
    const folder = `${this.application.appPath}.update`
    try {
      if (!(await isIntact(archive, feed.sha256))) throw new Error('更新包已损坏，请重新检查更新')
      await unpackArchive(archive, folder, feed.version)
      await keepEnvFiles(this.application.appPath, folder)
    } catch (error) {
      this.#downloaded = undefined
      this.#fail(error)
      throw new AppError('update_error', `更新安装失败: ${(error as Error).message}`, undefined, {
        cause: error,
      })
    }
    this.#unpacked = folder
  }

  #configuredAddress(): string {
    if (this.#developmentConfig) return readDevelopmentConfig(this.#developmentConfig)
    return setting('updateUrl') || setting('serviceUrl').replace(/\/$/, '') + UPDATE_SERVER_PATH
  }

  #fail(error: unknown) {
    log.error('[UpdateManager] Updater error:', error)
    const { code, message } = describeFetchFailure(error)
    this.#setStatus({ status: 'error', error: message })
    this.track('sys_auto_update_flow', {
      step: 'install_failed',
      target_version: '',
      error_code: code || (error instanceof Error && error.name) || 'Error',
      error_msg: message,
    })
  }

  #setStatus(status: UpdateStatus) {
    this.#status = status
    if (this.#window && !this.#window.isDestroyed) sendToWindow(this.#window, 'updates:status', status)
  }
}

function describe({ version, notes = '' }: UpdateFeed) {
  const text = Array.isArray(notes)
    ? notes.map(item => (typeof item === 'string' ? item : (item.note ?? ''))).join('\n')
    : notes
  return text ? { version, notes: text } : { version }
}

function checkFailureMessage(error: unknown): string {
  const { code, message, isTimeout } = describeFetchFailure(error)
  const isUnreachable =
    isTimeout || /ECONN|ENOTFOUND|EAI_AGAIN|UNREACH|network|connect/.test(`${code} ${message}`)
  return isUnreachable ? '无法连接到更新服务器，请检查网络连接。' : `更新检查失败: ${message}`
}

function writeDevelopmentConfig(file: string, url: string) {
  try {
    writeFileSync(file, `provider: generic\nurl: ${url}\nupdaterCacheDirName: ${CACHE_FOLDER}\n`)
    log.info(`[UpdateManager] Generated dev-app-update.yml at ${file} with URL: ${url}`)
  } catch (error) {
    log.error('[UpdateManager] Failed to write dev-app-update.yml:', error)
  }
}

const readDevelopmentConfig = (file: string) =>
  (existsSync(file) && /^url: (.*)$/m.exec(readFileSync(file, 'utf8'))?.[1]) || ''
