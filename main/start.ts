import { createApplication } from '../runtime'
import type { Application } from '../runtime/types'
import { EMPTY_MAIN_WINDOW, openMainWindow, reopenOnActivation } from './app/main-window'
import { prepareProcess, startServiceIfNoneIsSet } from './app/prepare-process'
import { startScheduledWork } from './app/scheduled-work'
import type { Services } from './app/services'
import { shutDownOnQuit } from './app/shutdown'
import {
  tellOfDatabaseFailure,
  tellOfFailedStart,
  tellOfRestoredDatabase,
  tellOfServiceRecovery,
} from './app/start-messages'
import { wireDataServices, wireShellServices, wireSystemServices } from './app/wiring'
import { log } from './base/log'
import { unhandledChannels } from './ipc/register'
import { openDebuggingPort } from './shell/debugging-port'
import { createSignInDelivery, registerDeepLinkProtocol, setupDeepLinkHandler } from './shell/deep-link'
import { reportDatabaseFailure } from './shell/process-errors'
import { isDatabaseLarge, showStartingWhileSlow } from './shell/starting-window'

/** The application's start, from top to bottom. */
async function start(application: Application) {
  const services = prepareProcess(application)
  const { userDataDir, tracking } = services

  // One instance for each user-data folder: a later start hands over its sign-in link and ends.
  const signIns = createSignInDelivery(application)
  void registerDeepLinkProtocol(application)
  if (!(await setupDeepLinkHandler(application, signIns.receive)))
    return log.info('[velmora] Secondary instance exiting (single-instance lock held by another process)')
  shutDownOnQuit(services)

  await openDebuggingPort(application, tracking)
  // The main window shows at once, unless a small one will first say that the start takes long.
  const firstWindow = isDatabaseLarge(userDataDir) ? undefined : EMPTY_MAIN_WINDOW
  await Promise.all([application.whenReady(firstWindow), startServiceIfNoneIsSet(services)])
  wireSystemServices(services)
  wireShellServices(services)

  const endNotice = showStartingWhileSlow(application)
  const databaseFailure = await openDatabase(services)
  const unhandled = unhandledChannels(application.ipc)
  if (unhandled.length) log.warn(`[velmora] Channels without a handler: ${unhandled.join(', ')}`)

  log.info('[velmora] All IPC handlers registered, creating window...')
  await openMainWindow(services)
  endNotice()
  signIns.deliverPending()
  if (databaseFailure) tellOfDatabaseFailure(services, databaseFailure)
  else if (services.database.restoredFrom) tellOfRestoredDatabase(services, services.database.restoredFrom)
  if (services.localService?.recovery) tellOfServiceRecovery(services, services.localService.recovery)
  startScheduledWork(services)
  reopenOnActivation(services)
  return services
}

/** Opens the database and starts the services that need it. Returns the error on failure. */
async function openDatabase(services: Services): Promise<unknown> {
  const { database, state, tracking } = services
  try {
    await database.initialize()
    state.mainInitMs = Date.now() - state.mainProcessStartTime
    log.info('[velmora] Database initialized')
    const startBackgroundWork = wireDataServices(services)
    await tracking.initialize()
    startBackgroundWork()
    void database.backup() // Not awaited: checking the copy takes as long as checking the database.
  } catch (error) {
    log.error('[velmora] Database initialization failed:', error)
    reportDatabaseFailure(tracking, error)
    return error
  }
}

const application = createApplication()
export const started = start(application).catch(async error => {
  log.error('[velmora] The application could not start:', error)
  await tellOfFailedStart(application, error).catch(() => {})
  process.exit(1)
})
