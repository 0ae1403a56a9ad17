import '../common/prepare-fetch'
import { createApplication } from '../runtime'
import type { Application } from '../runtime/types'
import { initializeLogger, log } from './base/log'
import { openDebuggingPort } from './shell/debugging-port'
import { createSignInDelivery, setupDeepLinkHandler } from './shell/deep-link'
import { chooseUserDataDir, loadEnvFiles, setEngineSwitches } from './shell/environment'
import { EMPTY_MAIN_WINDOW, isDatabaseLarge } from './shell/starting-window'

/**
 * Starts the browser, which takes longer than anything else. The rest of the program loads meanwhile, so this file must
 * import as little as possible.
 */
async function start(application: Application) {
  loadEnvFiles(application.appPath, 'production')
  const userDataDir = chooseUserDataDir(application)
  application.startCrashReporter()
  initializeLogger(userDataDir)
  setEngineSwitches(application)

  // Only one instance runs per user-data folder. A second one passes on its sign-in link and exits.
  const signIns = createSignInDelivery(application)
  if (!(await setupDeepLinkHandler(application, signIns.receive)))
    return log.info('[velmora] Secondary instance exiting (single-instance lock held by another process)')

  const occupiedPort = await openDebuggingPort(application)
  // Show the main window immediately, unless a large database means that a progress window comes first.
  const ready = application.whenReady(isDatabaseLarge(userDataDir) ? undefined : EMPTY_MAIN_WINDOW)
  await Promise.race([application.launched, ready])
  const { startServices } = await import('./app/start-services')
  return startServices(application, { userDataDir, ready, signIns, occupiedPort })
}

const application = createApplication()
export const started = start(application).catch(async error => {
  log.error('[velmora] The application could not start:', error)
  await import('./app/start-messages')
    .then(({ tellOfFailedStart }) => tellOfFailedStart(application, error))
    .catch(() => {})
  process.exit(1)
})
