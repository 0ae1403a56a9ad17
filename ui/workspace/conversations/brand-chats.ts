import { type QueryClient, queryOptions } from '@tanstack/react-query'
import type { ChatIndexEntry } from '../../../common/chat-index'
import { agentTransport } from '../../bridge'
import { IpcAgentClient } from '../../chat/stream/agent-client'
import type { AgentAddress } from '../../chat/stream/worker-request'
import { extractTitle } from '../../chat/titles'
import { cronTasksApi } from '../../scheduled-tasks/cron-tasks-api'
import { text } from '../../texts'
import { compareChats, LocalChatIndexStore } from './chat-index-store'

const t = text('common')

/** A message moves its conversation up the list only when it is this much newer than the row. */
const ACTIVITY_TOLERANCE_MS = 1000

/**
 * The conversations that are being removed. They are not listed any more, so that nobody writes in them, not even when
 * the brand is left and opened again meanwhile.
 */
const leaving = new Set<string>()

/** One brand's list of conversations. No change rejects: a failure has shown its toast and is logged. */
export class BrandChats {
  readonly query
  readonly #client: QueryClient
  readonly #agent: AgentAddress
  readonly #index: LocalChatIndexStore

  constructor(client: QueryClient, agent: AgentAddress) {
    this.#client = client
    this.#agent = agent
    this.#index = new LocalChatIndexStore(agent.accountId)
    this.query = queryOptions({
      queryKey: ['chats', agent.brandId, agent.accountId],
      queryFn: async () => this.#listOf(await this.#index.load()),
    })
  }

  /** Resolves when the rows are loaded, or cannot be. */
  async load() {
    await this.#client.ensureQueryData(this.query).catch(() => {})
  }

  /** The loaded rows, most recently updated first. */
  get list() {
    return this.#client.getQueryData(this.query.queryKey) ?? []
  }

  find(threadId: string | null | undefined) {
    return this.list.find(chat => chat.threadId === threadId)
  }

  /** Returns the new thread id, or undefined on failure. Without a title, the first message will give it one. */
  async create(title?: string) {
    const now = new Date().toISOString()
    const row: ChatIndexEntry = {
      threadId: crypto.randomUUID(),
      title: title ?? t('newChat'),
      brandId: this.#agent.brandId,
      createdAt: now,
      updatedAt: now,
      source: 'user',
      isTitleGenerated: title === undefined,
    }
    return (await this.#change(rows => [row, ...rows])) ? row.threadId : undefined
  }

  rename(threadId: string, title: string) {
    return this.#update(threadId, { title, isTitleGenerated: false })
  }

  /** Asks the agent for a title. A title that the user has typed in the meantime stays. */
  async generateTitle(threadId: string, content: string, runId: string) {
    const { title } = await agentTransport
      .generateTitle({ ...this.#agent, threadId, content, runId })
      .catch(error => {
        console.warn('Failed to generate a title:', error)
        return { title: extractTitle(content) }
      })
    if (title) await this.#update(threadId, { title, isTitleGenerated: false }, row => !!row.isTitleGenerated)
  }

  async noteActivity(threadId: string, timestamp: number) {
    const chat = this.find(threadId)
    if (chat && timestamp - Date.parse(chat.updatedAt) > ACTIVITY_TOLERANCE_MS)
      await this.#update(threadId, { updatedAt: new Date(timestamp).toISOString() })
  }

  /** Returns whether the row is gone. It is removed even when the agent cannot delete the messages. */
  async delete({ threadId, source }: ChatIndexEntry) {
    this.#hide(threadId)
    if (source === 'cron')
      await cronTasksApi.stopCronRun(threadId).catch(error => console.warn('Failed to stop the run:', error))
    await new IpcAgentClient(this.#agent).threads.delete(threadId)
    return this.discard(threadId)
  }

  /** Removes the row only. Returns whether it is gone. */
  async discard(threadId: string) {
    this.#hide(threadId)
    const isGone = await this.#change(rows => rows.filter(row => row.threadId !== threadId))
    leaving.delete(threadId)
    if (!isGone) void this.#client.invalidateQueries(this.query)
    return isGone
  }

  #hide(threadId: string) {
    leaving.add(threadId)
    this.#client.setQueryData(this.query.queryKey, rows => rows && this.#listOf(rows))
  }

  #update(threadId: string, changes: Partial<ChatIndexEntry>, applies = (_row: ChatIndexEntry) => true) {
    return this.#change(rows => {
      const index = rows.findIndex(row => row.threadId === threadId)
      return index >= 0 && applies(rows[index]) ? rows.with(index, { ...rows[index], ...changes }) : rows
    })
  }

  async #change(next: (rows: ChatIndexEntry[]) => ChatIndexEntry[]) {
    try {
      this.#client.setQueryData(this.query.queryKey, this.#listOf(await this.#index.change(next)))
      return true
    } catch (error) {
      console.error('Failed to change the list of conversations:', error)
      return false
    }
  }

  #listOf(rows: ChatIndexEntry[]) {
    return rows
      .filter(({ brandId, threadId }) => brandId === this.#agent.brandId && !leaving.has(threadId))
      .sort(compareChats)
  }
}
