import type { AiPlatform } from './schemas/platforms'

/** A page that an answer cites. */
export interface SearchSource {
  url: string
  title?: string
  snippet?: string
}

/** The result of asking one AI platform one question. */
export interface PlatformSearchResult {
  success: boolean
  platformCode: string
  executionMode: AiPlatform['execution_mode']
  answer?: string
  sources?: SearchSource[]
  durationMs: number
  error?: string
  errorCode?: string
  /** The path, in the agent's file system, of a screenshot taken when the search failed. */
  screenshotPath?: string
}

/** The result of syncing platforms and workflows. */
export interface WorkflowSyncResult {
  ok: boolean
  /** The number of workflows written or deleted. */
  synced: number
  /** The number of platforms that needed no change. */
  skipped: number
  error?: string
}

export interface StepLogEntry {
  stepId: string
  /** The time at which the sync began. */
  timestamp: string
  message: string
  success: boolean
}

/** The summary of a workflow run that the window receives. */
export interface WorkflowRunSummary {
  success: boolean
  /** The page's URL at the end of the run. */
  url?: string
  title?: string
  /** Counted in characters, not words. */
  extractedWordCount: number
  durationMs: number
  error?: string
  logs: StepLogEntry[]
  data?: Record<string, unknown>
}

/** How far a running batch of questions is. A task is one question on one platform. */
export interface SearchProgress {
  brandId: string
  finishedTasks: number
  totalTasks: number
}
