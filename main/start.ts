import { join } from 'node:path'
import { setting } from '../common/settings'
import { createApplication, PAGE_ORIGIN } from '../runtime'
import type { Application } from '../runtime/types'
import { analysisRepositories } from './analysis/repositories'
import { startAnalysis } from './analysis/start-analysis'
import { AppDatabase, db, setAppDatabase } from './db/app-database'
import { AppSettingsRepo } from './db/app-settings-repo'
import { registerDataRequests, registerShellRequests } from './ipc/registration'
import { registerSystemRequests } from './ipc/system-requests'
import type { Services } from './services'
import { SecurityAuditLogger } from './shell/audit-log'
import { CloseGuard } from './shell/close-guard'
import { openDebuggingPort } from './shell/debugging-port'
import { createSignInDelivery, registerDeepLinkProtocol, setupDeepLinkHandler } from './shell/deep-link'
import { chooseUserDataDir, loadEnvFiles, setEngineSwitches } from './shell/environment'
import { inspectFailuresWith } from './shell/ipc-envelope'
import { startLocalService } from './shell/local-service'
import { initializeLogger, log } from './shell/log'
import { MAIN_WINDOW_SIZE, openMainWindow, pageServerUrl, reopenOnActivation } from './shell/main-window'
import { handleProcessErrors, reportCertificateErrors, reportDatabaseFailure } from './shell/process-errors'
import { newProcessState } from './shell/process-state'
import { startScheduledWork } from './shell/scheduled-work'
import { shutDownOnQuit } from './shell/shutdown'
import { tellOfDatabaseFailure, tellOfFailedStart, tellOfRestoredDatabase } from './shell/start-messages'
import { isDatabaseLarge, showStartingWhileSlow } from './shell/starting-window'
import { getLocalServiceDir } from './shell/user-data'
import { DiskSpaceMonitorService } from './system/free-space'
import { PowerSaveBlockerManager } from './system/keep-awake'
import { TrackingManager } from './telemetry/tracking-manager'
import { UpdateManager } from './updates/update-manager'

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
  const firstWindow = isDatabaseLarge(userDataDir) ? undefined : MAIN_WINDOW_SIZE
  await Promise.all([application.whenReady(firstWindow), startServiceIfNoneIsSet(services)])
  startSystemServices(services)
  registerShellRequests(services)

  const endNotice = showStartingWhileSlow(application)
  const databaseFailure = await openDatabase(services)
  if (!databaseFailure) {
    await tracking.initialize()
    services.stopAnalysisPoller = startAnalysis(
      analysisRepositories(services.database.getInstance()),
      userDataDir,
    )
    void services.brandSync?.syncAll()
    void services.database.backup() // in the background: the copy's check takes as long again
  }

  log.info('[velmora] All IPC handlers registered, creating window...')
  await openMainWindow(services)
  endNotice()
  signIns.deliverPending()
  if (databaseFailure) tellOfDatabaseFailure(services, databaseFailure)
  else if (services.database.restoredFrom) tellOfRestoredDatabase(services, services.database.restoredFrom)
  await startScheduledWork(services)
  reopenOnActivation(services)
  return services
}

/** What everything else stands on: environment, log and error reports, before anything can fail. */
function prepareProcess(application: Application): Services {
  const state = newProcessState()
  loadEnvFiles(application.appPath, 'production')
  const userDataDir = chooseUserDataDir(application)

  const tracking = new TrackingManager(application, new AppSettingsRepo(db), userDataDir, state)
  application.startCrashReporter()
  handleProcessErrors(tracking)
  reportCertificateErrors(application, tracking)
  inspectFailuresWith(failure => tracking.trackSslAnomalyIfAny(failure))
  initializeLogger(userDataDir)
  setEngineSwitches(application)

  const database = new AppDatabase({
    userDataDir: () => application.userDataPath,
    scriptDir: join(application.appPath, 'out/main'),
    track: tracking.track,
    log,
  })
  setAppDatabase(database)
  const auditLogger = new SecurityAuditLogger(userDataDir)
  const closeGuard = new CloseGuard(application)
  return { application, userDataDir, state, tracking, auditLogger, closeGuard, database }
}

/** The maker's service where its address is set, else one of our own on this computer. */
async function startServiceIfNoneIsSet(services: Services) {
  const { application, userDataDir } = services
  if (setting('serviceUrl')) return
  const pageServer = pageServerUrl(application)
  try {
    services.localService = await startLocalService({
      entry: join(application.appPath, 'out/service/start.js'),
      dataFolder: getLocalServiceDir(userDataDir),
      pageOrigins: [PAGE_ORIGIN, ...(pageServer ? [new URL(pageServer).origin] : [])],
    })
    process.env.VELMORA_SERVICE_URL = services.localService.url
  } catch (error) {
    log.error('[velmora] The local service did not start:', error)
  }
}

/** Updates, free space and the display's sleep, with what the window asks of them. */
function startSystemServices(services: Services) {
  const { application, userDataDir, state, tracking } = services
  const updates = new UpdateManager(application, tracking.track, state, userDataDir)
  services.updateManager = updates

  const freeSpace = new DiskSpaceMonitorService(updates, application, tracking.track, userDataDir)
  services.diskSpaceMonitor = freeSpace
  freeSpace.start()

  const keepAwake = new PowerSaveBlockerManager(application, userDataDir)
  services.powerSaveManager = keepAwake
  void keepAwake.init()

  registerSystemRequests(application.ipc, { tracking, updates, keepAwake, freeSpace })
}

/** With everything that the window asks of it. Answers what went wrong: the application then runs without its data. */
async function openDatabase(services: Services): Promise<unknown> {
  const { database, state, tracking } = services
  try {
    await database.initialize()
    state.mainInitMs = Date.now() - state.mainProcessStartTime
    log.info('[velmora] Database initialized')
    registerDataRequests(services)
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
