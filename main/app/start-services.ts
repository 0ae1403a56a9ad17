import { join } from 'node:path'
import type { Application } from '../../runtime/types'
import { repairIndices } from '../analysis/repair-indices'
import { log } from '../base/log'
import { unhandledChannels } from '../ipc/register'
import { type createSignInDelivery, registerDeepLinkProtocol } from '../shell/deep-link'
import { reportDatabaseFailure, reportOccupiedDebuggingPort } from '../shell/process-errors'
import { isDatabaseLarge, showStartingWhileSlow } from '../shell/starting-window'
import { openMainWindow, reopenOnActivation } from './main-window'
import { prepareProcess, startServiceIfNoneIsSet } from './prepare-process'
import { type BackgroundStep, startAfterFirstScreen, startScheduledWork } from './scheduled-work'
import type { Services } from './services'
import { shutDownOnQuit } from './shutdown'
import { tellOfStartProblems } from './start-messages'

interface Launch {
  userDataDir: string
  /** Resolves when the browser can open windows. */
  ready: Promise<void>
  signIns: ReturnType<typeof createSignInDelivery>
  /** The debugging port, if another program already uses it. */
  occupiedPort?: number
}

/** Starts everything behind the main window while the browser starts, and then fills the window. */
export async function startServices(application: Application, launch: Launch) {
  const { userDataDir, ready, signIns, occupiedPort } = launch
  const services = prepareProcess(application, userDataDir)
  shutDownOnQuit(services)
  if (occupiedPort) reportOccupiedDebuggingPort(services.tracking, occupiedPort)

  const isLarge = isDatabaseLarge(userDataDir)
  const opening = isLarge ? undefined : services.database.initialize()
  opening?.catch(() => {}) // `openDatabase` handles the failure.
  await startServiceIfNoneIsSet(services)
  const wiring = await import('./wiring')
  wiring.wireSystemServices(services)
  wiring.wireShellServices(services)
  if (isLarge) await ready
  const endNotice = showStartingWhileSlow(application)
  const { backgroundWork, failure } = await openDatabase(services, wiring.wireDataServices, opening)
  const unhandled = unhandledChannels(application.ipc)
  if (unhandled.length) log.warn(`[velmora] Channels without a handler: ${unhandled.join(', ')}`)

  log.info('[velmora] All IPC handlers registered, creating window...')
  await ready
  await openMainWindow(services)
  endNotice()
  signIns.deliverPending()
  void tellOfStartProblems(services, failure)
  startAfterFirstScreen(services, [
    () => registerDeepLinkProtocol(application),
    ...backgroundWork,
    () => startScheduledWork(services),
  ])
  reopenOnActivation(services)
  return services
}

/** Opens the database and creates the services that need it. Returns the error on failure. */
async function openDatabase(
  services: Services,
  wireDataServices: (services: Services) => BackgroundStep[],
  opening?: Promise<void>,
): Promise<{ backgroundWork: BackgroundStep[]; failure?: unknown }> {
  const { application, database, state, tracking } = services
  try {
    await (opening ?? database.initialize())
    state.mainInitMs = Date.now() - state.mainProcessStartTime
    log.info('[velmora] Database initialized')
    const programDir = join(application.appPath, 'out/main')
    await repairIndices(database.getInstance(), join(programDir, 'repair-indices-thread.js'))
    const backgroundWork = wireDataServices(services)
    await tracking.initialize()
    return { backgroundWork }
  } catch (error) {
    log.error('[velmora] Database initialization failed:', error)
    reportDatabaseFailure(tracking, error)
    return { backgroundWork: [], failure: error }
  }
}
