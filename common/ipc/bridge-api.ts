import type { WindowEvents } from './events'
import type { BridgeMethod } from './request'
import type { Requests } from './requests'

/**
 * Describes the four objects through which the page reaches the main process. A string is the channel that a method
 * invokes, as defined in `requests`. An object names the event that a method subscribes to.
 */
type Entry = keyof Requests | Listen<keyof WindowEvents, boolean> | Unlisten<keyof WindowEvents>

interface Listen<E extends keyof WindowEvents, Raw extends boolean> {
  listen: E
  /** When set, the listener receives an event object first and the value second. */
  raw: Raw
}
interface Unlisten<E extends keyof WindowEvents> {
  unlisten: E
}

const on = <E extends keyof WindowEvents>(listen: E): Listen<E, false> => ({ listen, raw: false })
const onRaw = <E extends keyof WindowEvents>(listen: E): Listen<E, true> => ({ listen, raw: true })
const off = <E extends keyof WindowEvents>(unlisten: E): Unlisten<E> => ({ unlisten })

/** Declares methods whose channels have the form "area:method". */
const area = <A extends string, M extends string>(name: A, ...methods: M[]) =>
  Object.fromEntries(methods.map(method => [method, `${name}:${method}`])) as { [K in M]: `${A}:${K}` }

export const electronAPI = {
  aiSearch: area('aiSearch', 'run'),
  auth: {
    ...area('auth', 'setSessionCredentials', 'setAccessToken', 'getAccessToken', 'clearAccessToken'),
    ...area('auth', 'setRefreshToken', 'getRefreshToken', 'clearRefreshToken'),
    ...area('auth', 'deduplicatedRefreshAccessToken', 'getSignedInAccount', 'openWebLogin'),
    onDeepLinkCallback: on('auth:deep-link-callback'),
  },
  tracking: area('tracking', 'track', 'identify', 'clear'),
  brands: {
    ...area('brands', 'list', 'get', 'create', 'update', 'delete', 'saveLogo', 'getLogo', 'watch', 'unwatch'),
    ...area('brands', 'getSetup', 'endSetup'),
    onBrandFilesChanged: onRaw('brand-files:changed'),
    offBrandFilesChanged: off('brand-files:changed'),
  },
  tools: area('tools', 'listJob', 'saveJob', 'deleteJob', 'listSystem'),
  window: {
    ...area('window', 'startDragging', 'toggleMaximize', 'confirmClose', 'cancelClose', 'setAgentRunning'),
    ...area('window', 'setUnsavedText', 'acceptCloseRequest'),
    onCloseRequest: on('window:close-request'),
  },
  dialogs: area('dialog', 'openDirectory', 'confirm', 'openFiles', 'saveFile', 'exportDocument'),
  opportunities: area('opportunities', 'listAll', 'listByBrand', 'create', 'update', 'delete'),
  fs: area('fs', 'listDirChildren', 'createDirectory', 'deleteDirectory', 'renameDirectory'),
  localfiles: {
    ...area('localfiles', 'exists', 'readInfo', 'readText', 'readBinary', 'writeText', 'writeBinary'),
    ...area('localfiles', 'getUrl', 'delete', 'open', 'showInFolder'),
  },
  knowledge: {
    ...area('knowledge', 'get', 'getTree', 'getByPath', 'create', 'delete', 'renameItem', 'moveItem'),
    ...area('knowledge', 'moveDirectory', 'createDirectory', 'deleteDirectory', 'renameDirectory', 'search'),
    ...area('knowledge', 'importFile', 'importBatch', 'importUrl', 'cancelImportUrl', 'rebuildIndex'),
    ...area('knowledge', 'listUnfinishedImports', 'resumeImport', 'forgetImport'),
    ...area('knowledge', 'verifyStartup', 'syncFileChange', 'globalSearch'),
    onMoved: on('knowledge:moved'),
  },
  cron: {
    ...area('cron', 'list', 'seedDefaults', 'create', 'update', 'delete', 'stopAllForBrand', 'stopRun'),
    ...area('cron', 'getRunPhase'),
    onRunPhaseChanged: on('cron:runPhaseChanged'),
  },
  platforms: area('platforms', 'list', 'listTrackable'),
  brandIndex: area(
    'brand-indices',
    'overview',
    'mentionRecords',
    'answerDetail',
    'reanalyze',
    'competitorCompar',
    'relatedArticles',
  ),
  search: { getProgress: 'search:progress', onProgressChanged: on('search:progress-changed') },
  analysis: { getQueue: 'analysis:queue', onQueueChecked: on('analysis:queue-checked') },
  searchResults: area('search-results', 'list', 'get', 'create', 'delete'),
  searchResultProds: area('search-result-prods', 'list', 'create'),
  searchResultRefs: area('search-result-refs', 'list', 'create'),
  searchResultKeywords: area('search-result-keywords', 'list', 'create'),
  brandIndices: area('brand-indices', 'list', 'upsert', 'deleteByDate'),
  preferenceIndex: area(
    'preference-indices',
    'overview',
    'sourceDistribution',
    'websiteRank',
    'websiteDetail',
  ),
  preferenceIndices: area('preference-indices', 'list', 'upsert', 'deleteByDate'),
  indices: area('indices', 'backfill'),
  emotion: {
    ...area('emotion', 'overview', 'exponentialTrend', 'keywordCloud', 'platformCompare', 'answers'),
    ...area('emotion', 'answerDetail', 'relatedArticles', 'competitorRank'),
  },
  emotionIndices: area('emotion', 'list', 'upsert', 'deleteByDate'),
  contentChannels: area('content-channels', 'list', 'get', 'create', 'getByIDs'),
  articlePublishes: {
    ...area('article-publishes', 'create', 'update', 'delete', 'listByBrand', 'listByPublisherAndDoc'),
    ...area('article-publishes', 'countByPublisherAndDoc', 'checkPendingReview', 'checkMediaDuplicate'),
    ...area('article-publishes', 'batchGetMediaCounts'),
    onChanged: on('article-publishes:changed'),
  },
  platformPublish: {
    ...area('platformPublish', 'listPlatforms', 'checkAuth', 'publish', 'listUnfinished', 'forgetUnfinished'),
    onUnfinishedChanged: on('platformPublish:unfinishedChanged'),
    onProgress: on('platformPublish:progress'),
  },
  questions: area('questions', 'list', 'sync', 'delete', 'remove'),
  products: area('products', 'list', 'create', 'update', 'delete'),
  competitors: area('competitors', 'list', 'create', 'update', 'delete'),
  mediaDelivery: {
    getIndustries: 'media-delivery:get-industries',
    getRecommendedIndustries: 'media-delivery:get-recommended-industries',
    getRecommendedSourcePlatforms: 'media-delivery:get-recommended-source-platforms',
    getPinnedPlatforms: 'media-delivery:get-pinned-platforms',
    togglePinnedPlatform: 'media-delivery:toggle-pinned-platform',
    getPlatforms: 'media-delivery:get-platforms',
    createPreview: 'media-delivery:create-preview',
    createPaymentTransaction: 'media-delivery:create-payment-transaction',
    getPaymentTransaction: 'media-delivery:get-payment-transaction',
    closePaymentTransaction: 'media-delivery:close-payment-transaction',
    initFulfillment: 'media-delivery:init-fulfillment',
    syncOrders: 'media-delivery:sync-orders',
    onStatusChanged: on('media-delivery:status-changed'),
    onPaidOrderFound: on('media-delivery:paid-order-found'),
  },
  powerSave: area('powersave', 'getEnabled', 'setEnabled'),
  updates: {
    checkForUpdates: 'updates:check',
    getStatus: 'updates:getStatus',
    restartAndInstall: 'updates:restartAndInstall',
    onStatusChanged: on('updates:status'),
  },
  system: {
    getDiskSpaceStatus: 'system:getDiskSpaceStatus',
    onDiskSpaceAlert: onRaw('system:disk-space-alert'),
  },
  chatIndex: area('chat-index', 'read', 'write'),
  workspaceStore: area('workspace-store', 'read', 'write'),
  unsentInput: area('unsent-input', 'read', 'write'),
  remote: area('remote', 'upload', 'poll'),
  app: area('app', 'relaunch', 'reloadWindow'),
} as const satisfies Record<string, Record<string, Entry>>

export const electronAgentTransport = {
  request: 'agent-transport:request',
  openStream: 'agent-transport:open-stream',
  closeStream: 'agent-transport:close-stream',
  unsubscribeStream: 'agent-transport:unsubscribe-stream',
  cancelRun: 'agent-transport:cancel-run',
  restartIfBroken: 'agent-transport:restart-if-broken',
  generateTitle: 'agent-transport:generate-title',
  logToFile: 'agent-transport:log-to-file',
  onStreamChunk: onRaw('agent-transport:stream-chunk'),
  offStreamChunk: off('agent-transport:stream-chunk'),
  onAppEvent: onRaw('agent:app-event'),
  offAppEvent: off('agent:app-event'),
} as const satisfies Record<string, Entry>

export const electronBrowserAPI = {
  ...area('browser', 'close', 'navigate', 'goBack', 'goForward', 'takeover', 'release', 'getStatus'),
  ...area('browser', 'registerWebview', 'unregisterWebview', 'updateContainerBounds', 'openWindow'),
  ...area('browser', 'closeWindow', 'cdpCommand', 'getOccupancy'),
  runSearchWorkflow: 'workflow:runSearch',
  runCustomWorkflow: 'workflow:runCustom',
  syncWorkflowsNow: 'workflow:syncNow',
  onWebviewCrashed: on('browser:webviewCrashed'),
  onStatusChanged: on('browser:statusChanged'),
  offStatusChanged: off('browser:statusChanged'),
  onNavigationChanged: on('browser:navigationChanged'),
  offNavigationChanged: off('browser:navigationChanged'),
  onAuthChanged: on('browser:authChanged'),
  offAuthChanged: off('browser:authChanged'),
  onOccupancyChanged: on('browser:occupancyChanged'),
} as const satisfies Record<string, Entry>

export const electronUrlFetchAPI = {
  ...area('urlfetch', 'register', 'failure'),
  onMount: on('urlfetch:mount'),
  onUnmount: on('urlfetch:unmount'),
} as const satisfies Record<string, Entry>

type Listener<E extends keyof WindowEvents, Raw extends boolean> = Raw extends true
  ? (event: unknown, value: WindowEvents[E]) => void
  : (value: WindowEvents[E]) => void

type Method<T> = T extends keyof Requests
  ? BridgeMethod<Requests[T]>
  : T extends Listen<infer E, infer Raw>
    ? (listener: Listener<E, Raw>) => () => void
    : T extends Unlisten<infer E>
      ? (listener: Listener<E, true> | Listener<E, false>) => void
      : never

type Api<T> = { [K in keyof T]: Method<T[K]> }

export type ElectronAPI = { [Area in keyof typeof electronAPI]: Api<(typeof electronAPI)[Area]> } & {
  localfiles: { getPathFromDrag(file: File): Promise<string> }
}
export type ElectronAgentTransport = Api<typeof electronAgentTransport>
export type ElectronBrowserAPI = Api<typeof electronBrowserAPI>
export type ElectronUrlFetchAPI = Api<typeof electronUrlFetchAPI>

declare global {
  var electronAPI: ElectronAPI
  var electronAgentTransport: ElectronAgentTransport
  var electronBrowserAPI: ElectronBrowserAPI
  var electronUrlFetchAPI: ElectronUrlFetchAPI
}
