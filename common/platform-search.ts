import type { AiPlatform } from './schemas/platforms'

/** A page that an answer cites. */
export interface SearchSource {
  url: string
  title?: string
  snippet?: string
}

/** What came of one question to one AI platform. */
export interface PlatformSearchResult {
  success: boolean
  platformCode: string
  executionMode: AiPlatform['execution_mode']
  answer?: string
  sources?: SearchSource[]
  durationMs: number
  error?: string
  errorCode?: string
  /** Of the page as the search failed, as the agent sees it. */
  screenshotPath?: string
}

/** What came of a sync of platforms and workflows. */
export interface WorkflowSyncResult {
  ok: boolean
  /** Workflows written and deleted. */
  synced: number
  /** Platforms with nothing to do. */
  skipped: number
  error?: string
}

export interface StepLogEntry {
  stepId: string
  /** When the attempt began. */
  timestamp: string
  message: string
  success: boolean
}

/** What the window learns of a workflow's run. */
export interface WorkflowRunSummary {
  success: boolean
  /** Where the page was in the end. */
  url?: string
  title?: string
  /** Characters. */
  extractedWordCount: number
  durationMs: number
  error?: string
  logs: StepLogEntry[]
  data?: Record<string, unknown>
}
