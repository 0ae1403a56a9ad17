import { z } from 'zod'
import type { PlatformSearchResult, WorkflowRunSummary, WorkflowSyncResult } from '../platform-search'
import { nothing } from './guards'
import { request } from './request'

const query = z.string()
const brandId = z.string().optional()
const platformCode = z.string().optional()

/** Questions to AI platforms, and the workflows that ask them. */
export const searchRequests = {
  'aiSearch:run': request(z.object({ platformCode, query, brandId })).returns<PlatformSearchResult>(),
  'workflow:runSearch': request(
    z.object({ platformCode, workflowId: z.string().optional(), query, brandId }),
  ).returns<WorkflowRunSummary>(),
  /** For whoever writes workflows; an installed application refuses it. */
  'workflow:runCustom': request(
    z.object({
      workflow: z.unknown().optional(),
      inputVariables: z.record(z.string(), z.unknown()).optional(),
      accountId: z.string().optional(),
      brandId,
    }),
  ).returns<WorkflowRunSummary>(),
  'workflow:syncNow': request(nothing).returns<WorkflowSyncResult>(),
}
