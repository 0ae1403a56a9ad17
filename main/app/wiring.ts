// Creates the domains' services and registers their request handlers. No other folder creates services.

import { join } from 'node:path'
import type { BrowserOccupancyInfo } from '../../common/browser-status'
import { setting } from '../../common/settings'
import { createAgentHost } from '../agent-host/agent-host'
import { createToolHandlers } from '../agent-host/domain/tool-handlers'
import type { TaskScheduler } from '../agent-host/scheduled-tasks'
import { createAnalysis } from '../analysis/analysis'
import { InsightReader } from '../analysis/insight-reader'
import { type Broadcast, sendToAllWindows } from '../base/window-events'
import { createBrands } from '../brands/create-brands'
import { PlatformSignIns } from '../browser/platform-sign-ins'
import { createDocumentExport } from '../export/document-export'
import { registerAccountRequests } from '../ipc/account-requests'
import { registerAgentRequests } from '../ipc/agent-requests'
import { registerAnswerRequests } from '../ipc/answer-requests'
import { registerBrandRequests } from '../ipc/brand-requests'
import { registerBrowserRequests, registerInAppBrowserRequests } from '../ipc/browser-requests'
import { registerDialogRequests } from '../ipc/dialog-requests'
import { registerExportRequests } from '../ipc/export-requests'
import { registerFileRequests } from '../ipc/file-requests'
import { registerImportRequests, registerRemoteParserRequests } from '../ipc/import-requests'
import { registerInsightRequests } from '../ipc/insight-requests'
import { registerKnowledgeRequests } from '../ipc/knowledge-requests'
import { registerMediaDeliveryRequests } from '../ipc/media-delivery-requests'
import { registerPlatformPublishHandlers } from '../ipc/platform-publish-requests'
import { registerPublishRecordRequests } from '../ipc/publish-record-requests'
import { registerSearchRequests } from '../ipc/search-requests'
import { registerSystemRequests } from '../ipc/system-requests'
import { registerWindowRequests } from '../ipc/window-requests'
import { createImports } from '../knowledge/import/imports'
import { createKnowledge } from '../knowledge/knowledge'
import { createMediaDelivery } from '../publishing/media/media-delivery'
import { createPlatformPublishing } from '../publishing/platform-publishing'
import { createPublishRecords } from '../publishing/records/publish-records'
import { createSearches } from '../search/searches'
import { DiskSpaceMonitorService } from '../system/free-space'
import { PowerSaveBlockerManager } from '../system/keep-awake'
import { UpdateManager } from '../updates/update-manager'
import type { DataServices, Services, SystemServices } from './services'

/** Starts the updater, the free-space monitor and the keep-awake switch. */
export function wireSystemServices(services: Services) {
  const { application, userDataDir, state, tracking } = services
  const updates = new UpdateManager(
    application,
    tracking.track,
    state,
    userDataDir,
    services.localService?.url,
  )
  const freeSpace = new DiskSpaceMonitorService(updates, application, tracking.track, userDataDir)
  freeSpace.start()

  const keepAwake = new PowerSaveBlockerManager(application, userDataDir)
  void keepAwake.init()

  registerSystemRequests(application.ipc, { tracking, updates, keepAwake, freeSpace })
  const wired: SystemServices = {
    updateManager: updates,
    diskSpaceMonitor: freeSpace,
    powerSaveManager: keepAwake,
  }
  Object.assign(services, wired)
}

/** Registers the requests that work without a database. */
export function wireShellServices(services: Services) {
  const { application, userDataDir, closeGuard, state } = services
  const getBrowserHost = () => services.browserHost
  registerWindowRequests(application.ipc, { closeGuard, state, getBrowserHost })
  registerAccountRequests(application, userDataDir, services.localService)
  registerFileRequests(application, userDataDir)
  registerDialogRequests(application, userDataDir)
  registerInAppBrowserRequests(application)
  registerBrowserRequests(application, getBrowserHost)
  registerRemoteParserRequests(application.ipc, setting('remoteParserUrl').trim())

  const documentExport = createDocumentExport({
    userDataDir,
    programDir: join(application.appPath, 'out/main'),
    printToPdf: (html, signal) => application.printToPdf(html, signal),
  })
  services.exportWindows = documentExport
  registerExportRequests(application, documentExport)
}

/** Creates the services that need the open database. Returns the steps that start their background work. */
export function wireDataServices(services: Services) {
  const { application, userDataDir, tracking } = services
  const { ipc } = application
  const db = services.database.getInstance()
  const getBrowserHost = () => services.browserHost
  const programDir = join(application.appPath, 'out/main')
  const broadcast: Broadcast = (event, value) => sendToAllWindows(application, event, value)

  const brandServices = createBrands({
    db,
    userDataDir,
    getScheduler: (): TaskScheduler => agents.scheduledRuns.scheduler,
    stopWorkers: (brandId): Promise<void> => agents.pool.stopWorkersForBrand(brandId),
    importFile: (brandId, path, beforeNaming): Promise<unknown> =>
      imports.queueFor(brandId).importFile(path, beforeNaming),
  })
  const { newBrands, tasks, sync } = brandServices
  registerBrandRequests(ipc, db, brandServices)

  const isServiceLocal = services.localService !== undefined
  const analysis = createAnalysis({ db, userDataDir, isServiceLocal })
  registerAnswerRequests(ipc, analysis.repositories)
  const insightReader = new InsightReader(join(programDir, 'insight-thread.js'), db.name)
  registerInsightRequests(ipc, analysis, insightReader)

  const records = createPublishRecords({
    db,
    userDataDir,
    broadcast,
    settlePayments: (): Promise<void> =>
      media.payments.settleOpenPayments(({ article, platforms }) =>
        broadcast('media-delivery:paid-order-found', {
          articleTitle: article.title,
          mediaCount: platforms.length,
        }),
      ),
  })
  registerPublishRecordRequests(ipc, records, insightReader)

  const media = createMediaDelivery({
    db,
    userDataDir,
    initFulfillment: (order, paidAt) => records.service.initToumeiFulfillment(order, paidAt),
    readSourceDistribution: window => insightReader.read('sourceDistribution', window),
  })
  registerMediaDeliveryRequests(ipc, media)

  const signIns = new PlatformSignIns()
  signIns.watch(application.partition, change => broadcast('browser:authChanged', change))
  const publishing = createPlatformPublishing({
    db,
    appPath: application.appPath,
    userDataDir,
    partition: application.partition,
    payments: media.payments,
    records: records.service,
    onPlatforms: platforms => signIns.setPlatforms(platforms),
    onUnfinishedPostsChanged(posts) {
      services.closeGuard.isPublishing = posts.some(post => post.isRunning)
      broadcast('platformPublish:unfinishedChanged', posts)
    },
  })
  registerPlatformPublishHandlers(ipc, publishing)

  const searches = createSearches({
    db,
    userDataDir,
    isServiceLocal,
    clientVersion: application.version,
    track: tracking.track,
    broadcast,
    getBrowserHost,
    scheduledRuns: {
      getOccupancy: (): BrowserOccupancyInfo | null => agents.scheduledRuns.getOccupancy(),
      claimPage: (signal): Promise<void> => agents.scheduledRuns.claimPage(signal),
    },
    linkCitations: async answerId => records.matcher.linkNewSearchResultRefs(answerId),
  })
  registerSearchRequests(application, searches)

  const knowledge = createKnowledge({
    db,
    userDataDir,
    programDir,
    broadcast,
    onMoved(change) {
      publishing.follow(change)
      broadcast('knowledge:moved', change)
      imports.unfinished.follow(change)
    },
    trackSslAnomaly: (error, domain) => tracking.trackSslAnomalyIfAny(error, domain),
  })
  registerKnowledgeRequests(ipc, knowledge)
  const imports = createImports({ db, knowledge, programDir, webViews: application.webViews, broadcast })
  registerImportRequests(ipc, imports)

  const agents = createAgentHost({
    db,
    userDataDir,
    workerPath: join(application.appPath, 'out/worker/start.js'),
    isPackaged: application.isPackaged,
    track: tracking.track,
    broadcast,
    domainHandlers: createToolHandlers({
      db,
      userDataDir,
      auditLogger: services.auditLogger,
      track: tracking.track,
      insightReader,
      knowledge,
      tasks,
      searches,
      publishing: publishing.service,
      publishRecords: records.service,
    }),
    getBrowserHost,
    pageGate: searches.pageGate,
    pushBrands: () => sync.syncChanges(),
  })
  registerAgentRequests(ipc, agents)

  const wired: DataServices = {
    workerPool: agents.pool,
    agentWindows: agents,
    scheduledRuns: agents.scheduledRuns,
    searches,
    publishClient: publishing.client,
    publishStatusChecker: records.checker,
    insightReader,
    knowledgeWatcher: knowledge,
  }
  Object.assign(services, wired)

  return [
    () => {
      services.stopAnalysisPoller = analysis.start(broadcast)
      void sync.syncAll()
      newBrands.resume()
    },
    publishing.start,
    records.migrateIfDue,
  ]
}
