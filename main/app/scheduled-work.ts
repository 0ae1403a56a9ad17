import { MS_PER_DAY } from '../../common/business-day'
import { log } from '../base/log'
import { startPublishStatusTimer } from '../publishing/publish-status-timer'
import { removeOldScreenshots } from '../search/failure-pictures'
import type { Services } from './services'
import { tellOfMissingBackup } from './start-messages'

const WORKFLOW_SYNC_INTERVAL_MS = 30 * 60_000
const BACKUP_CHECK_INTERVAL_MS = 10 * 60_000

/** Background work would delay the first screen, which takes about this long. */
const FIRST_SCREEN_MS = 2000

/** The steps start one after another, so that a click meanwhile waits for one of them at most. */
const STEP_INTERVAL_MS = 1000

export type BackgroundStep = () => unknown

export function startAfterFirstScreen(services: Services, steps: BackgroundStep[]) {
  const timers = steps.map((step, index) => setTimeout(step, FIRST_SCREEN_MS + index * STEP_INTERVAL_MS))
  services.cancelDelayedStart = () => timers.forEach(clearTimeout)
}

/** Starts the scheduled background work. It may open web pages, so it must start after the main window. */
export function startScheduledWork(services: Services) {
  const { userDataDir, searches, publishStatusChecker, scheduledRuns } = services
  const backUp = backUpAndTell(services)
  void backUp()
  setInterval(backUp, BACKUP_CHECK_INTERVAL_MS).unref()
  void removeOldScreenshots(userDataDir)
  setInterval(() => void removeOldScreenshots(userDataDir), MS_PER_DAY).unref()
  if (searches) {
    const { workflowSync } = searches
    void workflowSync.syncAll()
    setInterval(() => void workflowSync.syncAll(), WORKFLOW_SYNC_INTERVAL_MS).unref()
  }
  if (publishStatusChecker) services.stopPublishStatusTimer = startPublishStatusTimer(publishStatusChecker)

  try {
    scheduledRuns?.scheduler.start()
  } catch (error) {
    log.error('[velmora] CronScheduler initialization failed:', error)
  }
}

/** Tells the user only once that there is no room for a backup. */
function backUpAndTell(services: Services) {
  let isTold = false
  return async () => {
    if ((await services.database.backup()) !== 'lacks-space' || isTold) return
    isTold = true
    await tellOfMissingBackup(services)
  }
}
