import { log } from '../base/log'
import type { Services } from './services'

const QUIT_TIMEOUT_MS = 15_000

/** Shutdown steps, in order. Services that were never created are skipped. */
const stops: Record<string, (services: Services) => unknown> = {
  'delayed start': s => s.cancelDelayedStart?.(),
  'quit report': reportQuit,
  'knowledge watcher': s => s.knowledgeWatcher?.close(),
  'embedded browser': s =>
    void s.browserHost?.close().catch(error => log.warn('[velmora] Browser close failed:', error)),
  'export windows': s => s.exportWindows?.destroyAll(),
  'publishing client': s => s.publishClient?.stop(),
  'analysis poller': s => s.stopAnalysisPoller?.(),
  'keep-awake switch': s => s.powerSaveManager?.cleanup(),
  'free-space monitor': s => s.diskSpaceMonitor?.stop(),
  'scheduled tasks': s => s.scheduledRuns?.stop(),
  'publish-status timer': s => s.stopPublishStatusTimer?.(),
  'agent workers': s => s.workerPool?.stopAll(),
  'audit log': s => s.auditLogger.destroy(),
  'usage analytics': s => s.tracking.destroy(),
  'local service': s => s.localService?.stop(),
  'database backup': s => s.database.backupIfQuick(),
  'dashboard queries': s => s.insightReader?.stop(),
  database: s => s.database.close(),
}

/** Handles every quit request: once the close guard agrees, stops the services in order and exits the process. */
export function shutDownOnQuit(services: Services) {
  const { application, closeGuard } = services
  let hasBegun = false

  application.on('beforeQuit', quit => {
    // Closing the last window triggers another quit, which must not end the process before everything has stopped.
    if (hasBegun) return quit.preventDefault()
    if (closeGuard.holdsQuit(quit)) return
    quit.preventDefault()
    hasBegun = true
    application.keepStartsWaiting()
    log.info('[velmora] Shutting down')
    void shutDown(services)
  })
  application.on('allWindowsClosed', () => {
    log.info('[velmora] All windows closed')
    if (process.platform !== 'darwin') application.quit()
  })
}

/** Exits with code 0 within 15 seconds, even if a step fails or hangs. */
async function shutDown(services: Services) {
  setTimeout(() => forceExit(services), QUIT_TIMEOUT_MS).unref()
  for (const [name, stop] of Object.entries(stops)) {
    try {
      await stop(services)
    } catch (error) {
      log.error(`[velmora] Cleanup error during before-quit: ${name}:`, error)
    }
  }
  services.updateManager?.relaunchIfRestarting()
  services.application.exit(0)
}

function reportQuit({ state, closeGuard, tracking }: Services) {
  const confirmed = closeGuard.forceClose ? 'force_close' : 'normal'
  tracking.track('sys_app_quit', {
    quit_reason: state.isRestartingForUpdate ? 'restart_for_update' : confirmed,
    running_duration_sec: Math.round((Date.now() - state.mainProcessStartTime) / 1000),
  })
  tracking.savePendingEventsSync()
}

function forceExit({ application, database, updateManager, workerPool }: Services) {
  log.error('[velmora] Cleanup timeout, forcing exit')
  workerPool?.killAll()
  database.forceCloseForExit()
  updateManager?.relaunchIfRestarting()
  application.exit(0)
}
