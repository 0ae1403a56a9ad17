/** One conversation with the agent, as the account's list of conversations keeps it; the newest comes first. */
export interface ChatIndexEntry {
  threadId: string
  title: string
  brandId: string
  /** "cron" for a scheduled run. */
  source: 'user' | 'cron'
  createdAt: string
  updatedAt: string
  /** The title is still to be made from the first message. */
  isTitleGenerated?: boolean
  lastRunId?: string
}
