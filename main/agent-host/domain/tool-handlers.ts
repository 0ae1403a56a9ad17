import { type BrowserDependencies, createBrowserHandlers } from './browser'
import type { DomainHandlers } from './handlers'
import { createPublishHandlers, type PublishDependencies } from './publishing'
import { createQueryHandlers, type QueryDependencies } from './queries'
import { createSearchHandlers, type SearchDependencies } from './searches'
import { createSyncHandlers, type SyncDependencies } from './syncs'
import { createTaskHandlers, type TaskDependencies } from './tasks'

type Dependencies = BrowserDependencies &
  QueryDependencies &
  SyncDependencies &
  SearchDependencies &
  TaskDependencies &
  PublishDependencies

/** Creates the main process's side of the agent's tools. */
export const createToolHandlers = (dependencies: Dependencies): DomainHandlers => ({
  ...createBrowserHandlers(dependencies),
  ...createQueryHandlers(dependencies),
  ...createSyncHandlers(dependencies),
  ...createSearchHandlers(dependencies),
  ...createTaskHandlers(dependencies),
  ...createPublishHandlers(dependencies),
})
