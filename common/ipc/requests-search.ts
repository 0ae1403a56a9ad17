import { z } from 'zod'
import type {
  PlatformSearchResult,
  SearchProgress,
  WorkflowRunSummary,
  WorkflowSyncResult,
} from '../platform-search'
import { nothing } from './guards'
import { request } from './request'

const query = z.string()
const brandId = z.string().optional()
const platformCode = z.string().optional()

/** Requests for searches on AI platforms and for the workflows that run them. */
export const searchRequests = {
  'aiSearch:run': request(z.object({ platformCode, query, brandId })).returns<PlatformSearchResult>(),
  'workflow:runSearch': request(
    z.object({ platformCode, workflowId: z.string().optional(), query, brandId }),
  ).returns<WorkflowRunSummary>(),
  /** A tool for workflow authors. A packaged application rejects it. */
  'workflow:runCustom': request(
    z.object({
      workflow: z.unknown().optional(),
      inputVariables: z.record(z.string(), z.unknown()).optional(),
      accountId: z.string().optional(),
      brandId,
    }),
  ).returns<WorkflowRunSummary>(),
  'search:progress': request(nothing).returns<SearchProgress[]>(),
  'workflow:syncNow': request(nothing).returns<WorkflowSyncResult>(),
}
