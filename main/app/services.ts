import type { Application, AppWindow, Off } from '../../runtime/types'
import type { AgentHost } from '../agent-host/agent-host'
import type { ScheduledRuns } from '../agent-host/cron/scheduled-runs'
import type { AgentWorkerPool } from '../agent-host/worker-pool'
import type { InsightReader } from '../analysis/insight-reader'
import type { ProcessState } from '../base/process-state'
import type { BrowserHost } from '../browser/browser-host'
import type { AppDatabase } from '../db/app-database'
import type { Searches } from '../search/searches'
import type { SecurityAuditLogger } from '../shell/audit-log'
import type { CloseGuard } from '../shell/close-guard'
import type { LocalService } from '../shell/local-service'
import type { DiskSpaceMonitorService } from '../system/free-space'
import type { PowerSaveBlockerManager } from '../system/keep-awake'
import type { TrackingManager } from '../telemetry/tracking-manager'
import type { UpdateManager } from '../updates/update-manager'

export interface SystemServices {
  updateManager: UpdateManager
  diskSpaceMonitor: DiskSpaceMonitorService
  powerSaveManager: PowerSaveBlockerManager
}

/** The services that need the open database. */
export interface DataServices {
  workerPool: AgentWorkerPool
  /** The windows that receive the agents' streams and events. */
  agentWindows: Pick<AgentHost, 'addWindow'>
  scheduledRuns: ScheduledRuns
  searches: Searches
  publishClient: { stop(): Promise<void> }
  publishStatusChecker: { checkAll(): Promise<unknown> }
  insightReader: InsightReader
  knowledgeWatcher: { close(): unknown }
}

/**
 * What start-up, the main window and shutdown share. A field is optional because the application can quit, or the
 * database can fail, before it is set. Domains never see this record: `wiring.ts` hands them what they need.
 */
export interface Services extends Partial<SystemServices>, Partial<DataServices> {
  readonly application: Application
  readonly userDataDir: string
  readonly state: ProcessState
  readonly tracking: TrackingManager
  readonly auditLogger: SecurityAuditLogger
  readonly closeGuard: CloseGuard
  readonly database: AppDatabase

  /** Present only when no external service URL is configured. */
  localService?: LocalService
  /** The most recently opened main window. It may already be closed. */
  mainWindow?: AppWindow

  cancelDelayedStart?: Off
  browserHost?: BrowserHost
  stopPublishStatusTimer?: Off
  stopAnalysisPoller?: Off
  exportWindows?: { destroyAll(): void }
}
