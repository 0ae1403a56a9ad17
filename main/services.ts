import type { Application, AppWindow, Off } from '../runtime/types'
import type { TaskScheduler } from './agent-host/scheduled-tasks'
import type { BrandSyncService } from './brand-sync'
import type { BrowserHost } from './browser/browser-host'
import type { PlatformSignIns } from './browser/platform-sign-ins'
import type { AppDatabase } from './db/app-database'
import type { Searches } from './search/searches'
import type { WorkflowSyncService } from './search/workflow-sync'
import type { SecurityAuditLogger } from './shell/audit-log'
import type { CloseGuard } from './shell/close-guard'
import type { LocalService } from './shell/local-service'
import type { ProcessState } from './shell/process-state'
import type { DiskSpaceMonitorService } from './system/free-space'
import type { PowerSaveBlockerManager } from './system/keep-awake'
import type { TrackingManager } from './telemetry/tracking-manager'
import type { UpdateManager } from './updates/update-manager'

/**
 * The long-lived services of this process. Start-up makes them in its own order; whoever uses one passes over what
 * isn't there.
 */
export interface Services {
  readonly application: Application
  readonly userDataDir: string
  readonly state: ProcessState
  readonly tracking: TrackingManager
  readonly auditLogger: SecurityAuditLogger
  readonly closeGuard: CloseGuard
  readonly database: AppDatabase

  /** Only when no other service address is set. */
  localService?: LocalService
  updateManager?: UpdateManager
  diskSpaceMonitor?: DiskSpaceMonitorService
  powerSaveManager?: PowerSaveBlockerManager
  /** The newest one; it may be closed. */
  mainWindow?: AppWindow

  brandSync?: BrandSyncService
  workerPool?: { stopAll(): Promise<void>; stopWorkersForBrand(brandId: string): Promise<void> }
  ipcBridge?: { addWindow(id: string, window: AppWindow): void; removeWindow(id: string): void }
  browserHost?: BrowserHost
  /** Learns the publishing platforms once they are known. */
  platformSignIns?: PlatformSignIns
  cronScheduler?: TaskScheduler & { start(): Promise<void>; stop(): void }
  workflowSync?: WorkflowSyncService
  searches?: Searches
  publishClient?: { stop(): Promise<void> }
  publishStatusChecker?: { checkAll(): Promise<unknown> }
  stopPublishStatusTimer?: Off
  stopAnalysisPoller?: Off
  knowledgeWatcher?: { close(): unknown }
  exportWindows?: { destroyAll(): void }
}
