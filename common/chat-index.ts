/** One conversation with the agent in the account's conversation list, which is sorted newest first. */
export interface ChatIndexEntry {
  threadId: string
  title: string
  brandId: string
  /** The source is "cron" for a scheduled run. */
  source: 'user' | 'cron'
  createdAt: string
  updatedAt: string
  /** Marks a title that is still to be generated from the first message. */
  isTitleGenerated?: boolean
  lastRunId?: string
  /** Why the conversation's scheduled run did not complete, as written by `formatStructuredError`. */
  runError?: string
}
