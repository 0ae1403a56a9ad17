import '../common/fetch-memory'
import { createApplication } from '../runtime'
import type { Application } from '../runtime/types'
import { EMPTY_MAIN_WINDOW, openMainWindow, reopenOnActivation } from './app/main-window'
import { prepareProcess, startServiceIfNoneIsSet } from './app/prepare-process'
import { startAfterFirstScreen, startScheduledWork } from './app/scheduled-work'
import type { Services } from './app/services'
import { shutDownOnQuit } from './app/shutdown'
import { tellOfFailedStart, tellOfStartProblems } from './app/start-messages'
import { log } from './base/log'
import { unhandledChannels } from './ipc/register'
import { openDebuggingPort } from './shell/debugging-port'
import { createSignInDelivery, registerDeepLinkProtocol, setupDeepLinkHandler } from './shell/deep-link'
import { reportDatabaseFailure } from './shell/process-errors'
import { isDatabaseLarge, showStartingWhileSlow } from './shell/starting-window'

/** Starts the application, one step after another. */
async function start(application: Application) {
  const services = prepareProcess(application)
  const { userDataDir, tracking } = services

  // Only one instance runs per user-data folder. A second one passes on its sign-in link and exits.
  const signIns = createSignInDelivery(application)
  if (!(await setupDeepLinkHandler(application, signIns.receive)))
    return log.info('[velmora] Secondary instance exiting (single-instance lock held by another process)')
  shutDownOnQuit(services)

  await openDebuggingPort(application, tracking)
  // Show the main window immediately, unless a large database means that a progress window comes first.
  const isLarge = isDatabaseLarge(userDataDir)
  const ready = application.whenReady(isLarge ? undefined : EMPTY_MAIN_WINDOW)
  await Promise.race([application.launched, ready])

  // The rest happens while the browser starts.
  const opening = isLarge ? undefined : services.database.initialize()
  opening?.catch(() => {}) // `openDatabase` handles the failure.
  await startServiceIfNoneIsSet(services)
  const wiring = await import('./app/wiring')
  wiring.wireSystemServices(services)
  wiring.wireShellServices(services)
  await ready
  const endNotice = showStartingWhileSlow(application)
  const { startBackgroundWork, failure } = await openDatabase(services, wiring.wireDataServices, opening)
  const unhandled = unhandledChannels(application.ipc)
  if (unhandled.length) log.warn(`[velmora] Channels without a handler: ${unhandled.join(', ')}`)

  log.info('[velmora] All IPC handlers registered, creating window...')
  await openMainWindow(services)
  endNotice()
  signIns.deliverPending()
  void tellOfStartProblems(services, failure)
  startAfterFirstScreen(services, () => {
    void registerDeepLinkProtocol(application)
    startBackgroundWork?.()
    startScheduledWork(services)
  })
  reopenOnActivation(services)
  return services
}

/** Opens the database and creates the services that need it. Returns the error on failure. */
async function openDatabase(
  services: Services,
  wireDataServices: (services: Services) => () => void,
  opening?: Promise<void>,
): Promise<{ startBackgroundWork?: () => void; failure?: unknown }> {
  const { database, state, tracking } = services
  try {
    await (opening ?? database.initialize())
    state.mainInitMs = Date.now() - state.mainProcessStartTime
    log.info('[velmora] Database initialized')
    const startBackgroundWork = wireDataServices(services)
    await tracking.initialize()
    return { startBackgroundWork }
  } catch (error) {
    log.error('[velmora] Database initialization failed:', error)
    reportDatabaseFailure(tracking, error)
    return { failure: error }
  }
}

const application = createApplication()
export const started = start(application).catch(async error => {
  log.error('[velmora] The application could not start:', error)
  await tellOfFailedStart(application, error).catch(() => {})
  process.exit(1)
})
