import { join } from 'node:path'
import { LOCK_FILE_VARIABLE } from '../../common/exclusively'
import { setting } from '../../common/settings'
import { type Application, PAGE_ORIGIN } from '../../runtime/types'
import { log } from '../base/log'
import { newProcessState } from '../base/process-state'
import { getLocalServiceDir } from '../base/user-data'
import { AppDatabase, db, setAppDatabase } from '../db/app-database'
import { AppSettingsRepo } from '../db/app-settings-repo'
import { inspectFailuresWith } from '../ipc/ipc-envelope'
import { SecurityAuditLogger } from '../shell/audit-log'
import { CloseGuard } from '../shell/close-guard'
import { startLocalService } from '../shell/local-service'
import { handleProcessErrors, reportCertificateErrors } from '../shell/process-errors'
import { TrackingManager } from '../telemetry/tracking-manager'
import { pageServerUrl } from './main-window'
import type { Services } from './services'

/** Sets up error reporting, which must exist before anything else can fail, and what every other part needs. */
export function prepareProcess(application: Application, userDataDir: string): Services {
  const state = newProcessState()
  process.env[LOCK_FILE_VARIABLE] = join(userDataDir, 'files.lock')

  const tracking = new TrackingManager(application, new AppSettingsRepo(db), userDataDir, state)
  handleProcessErrors(tracking)
  reportCertificateErrors(application, tracking)
  inspectFailuresWith(failure => tracking.trackSslAnomalyIfAny(failure))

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

/** Starts the local service without waiting for it, unless the address of an online service is set. */
export async function startServiceIfNoneIsSet(services: Services) {
  const { application, userDataDir } = services
  if (setting('serviceUrl')) return
  const pageServer = pageServerUrl(application)
  const logFailure = (error: unknown) => log.error('[velmora] The local service did not start:', error)
  try {
    services.localService = await startLocalService({
      entry: join(application.appPath, 'out/service/start.js'),
      dataFolder: getLocalServiceDir(userDataDir),
      pageOrigins: [PAGE_ORIGIN, ...(pageServer ? [new URL(pageServer).origin] : [])],
    })
    process.env.VELMORA_SERVICE_URL = services.localService.url
    // A step takes it seconds. At an online service's pace, analysing a day's answers would take hours.
    process.env.VELMORA_ANALYSIS_POLL_MS ??= '5000'
    services.localService.started.catch(logFailure)
  } catch (error) {
    logFailure(error)
  }
}
