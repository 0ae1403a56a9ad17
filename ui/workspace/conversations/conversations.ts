import type { QueryClient } from '@tanstack/react-query'
import { toast } from 'sonner'
import { createStore } from 'zustand'
import { brandsApi } from '../../brands/brands-api'
import { desktopAPI } from '../../bridge'
import type { AgentStreamActions } from '../../chat/stream/use-agent-stream'
import type { AgentAddress } from '../../chat/stream/worker-request'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import { LocalWorkspaceStore, workspaceFileOf } from '../workspace-file'
import { BrandChats } from './brand-chats'
import { unsentTexts } from './unsent-texts'

const t = text('workspace')

const INITIALIZATION_DELAY_MS = 2000

interface OutgoingMessage {
  content: string
  /** The user wrote it, so it goes back into the composer when it cannot be sent. */
  isTyped?: boolean
  /** The user's message that it replaces, together with the answer. */
  replacedId?: string
  sourceContext?: { source_type: 'opportunity' | 'risk'; source_id: string }
  /** The conversation was created for this message, and goes if it is never sent. */
  isOpening?: boolean
  /** Called once the agent has accepted the message. */
  onAccepted?(threadId: string): void
}

interface State {
  /** Null while the empty conversation shows. It gets a row with its first message. */
  activeChatId: string | null
  /** The user asked for the empty conversation, so no stored one is restored over it. */
  isNewChat: boolean
  isInitializing: boolean
  isCreatingChat: boolean
  /** A run that this page started streams into the active conversation. */
  isSending: boolean
  /** Waits for the active conversation to load. */
  pendingMessage?: OutgoingMessage
}

interface OpenStream extends Pick<AgentStreamActions, 'send' | 'stop'> {
  /** The conversation has not loaded yet. */
  isLoading(): boolean
  wakeWorker(): void
}

/**
 * Decides which of a brand's conversations is in view, and gets messages to it. Each opened brand has its own
 * instance, so work that finishes after the user has left the brand cannot touch the next one.
 */
export class Conversations {
  readonly agent: AgentAddress
  readonly chats: BrandChats
  readonly store
  readonly #workspaceFile: LocalWorkspaceStore
  #stream?: OpenStream
  #isOpen = false

  constructor(client: QueryClient, agent: AgentAddress) {
    this.agent = agent
    this.chats = new BrandChats(client, agent)
    this.#workspaceFile = new LocalWorkspaceStore(workspaceFileOf(agent.accountId))
    this.store = createStore<State>()(() => ({
      activeChatId: null,
      isNewChat: false,
      isInitializing: false,
      isCreatingChat: false,
      isSending: false,
    }))
  }

  get state() {
    return this.store.getState()
  }

  /** Called when the brand comes into view. Returns the function to call when it is left. */
  open() {
    this.#isOpen = true
    this.store.setState({ isInitializing: false })
    useWorkspaceStore.getState().setComposerInitialMessage(unsentTexts.takeAll(this.agent))
    this.#workspaceFile
      .setLastActiveBrandId(this.agent.brandId)
      .catch(error => console.error('Failed to save last active brandId:', error))
    return () => {
      this.#isOpen = false
      const { composerInitialMessage } = useWorkspaceStore.getState()
      if (composerInitialMessage) unsentTexts.add(this.agent, composerInitialMessage)
      this.dropPendingMessage()
      if (this.state.isSending) this.#stream?.stop()
    }
  }

  /** Keeps the text in the composer, also across a restart. */
  keepDraft = (text: string) => unsentTexts.setDraft(this.agent, text)

  attachStream(stream: OpenStream) {
    this.#stream = stream
  }

  /** Starts the agent if it has ended, because the user is about to need it. */
  wakeAgent = () => this.#stream?.wakeWorker()

  /** Shows a conversation, or the empty one for null. The message goes out once the conversation has loaded. */
  show(threadId: string | null, pendingMessage?: OutgoingMessage) {
    this.dropPendingMessage()
    this.store.setState({ activeChatId: threadId, isNewChat: threadId === null, pendingMessage })
    if (!this.#isOpen) this.dropPendingMessage()
    else if (threadId) this.#workspaceFile.updateActiveThread(this.agent.brandId, threadId).catch(() => {})
  }

  /**
   * Shows the conversation that was active last, unless one has been chosen or is being created. It gets the message
   * that a quick user has written before it shows.
   */
  async restore() {
    const threadId = await this.#lastActiveThread()
    const { activeChatId, isNewChat, isCreatingChat, isInitializing } = this.state
    if (activeChatId || isNewChat || isCreatingChat || isInitializing) return
    const message = this.#takePendingMessage()
    if (threadId) this.show(threadId, message)
    else if (message) await this.startWith(message)
  }

  /** Asks for a new brand's first analysis. Returns the function that cancels the wait before it. */
  initializeBrand() {
    const start = async () => {
      const threadId = (await this.#lastActiveThread()) ?? (await this.chats.create())
      const onAccepted = () =>
        void brandsApi
          .endSetup(this.agent.brandId)
          .catch(error => console.error('Failed to end the setup:', error))
      if (threadId) this.show(threadId, { content: '请进行品牌初始化分析', onAccepted })
      this.store.setState({ isInitializing: false })
    }
    const timer = setTimeout(start, this.chats.list.length ? 0 : INITIALIZATION_DELAY_MS)
    return () => clearTimeout(timer)
  }

  /** Creates a conversation for the message and shows it. Returns its thread id, or undefined on failure. */
  async startWith(message: OutgoingMessage, title?: string) {
    this.store.setState({ isCreatingChat: true })
    const threadId = await this.chats.create(title)
    if (threadId) {
      if (message.isTyped) this.#trackSend(threadId, message)
      this.show(threadId, { ...message, isOpening: true })
    } else {
      toast.error(t('workspaceToast.createChatFailed'))
      this.#giveBack(message)
    }
    this.store.setState({ isCreatingChat: false })
    return threadId
  }

  /** `isFirst` says that the active conversation holds no message yet. */
  async send(message: OutgoingMessage, isFirst: boolean) {
    const { content, sourceContext, isTyped, onAccepted, replacedId } = message
    const { activeChatId, isNewChat } = this.state
    if (isTyped) {
      useWorkspaceStore.getState().setComposerInitialMessage(null)
      unsentTexts.setOutgoing(this.agent, content)
    }
    if (isNewChat) return void (await this.startWith(message))
    if (!activeChatId || this.#stream!.isLoading()) {
      this.store.setState({ pendingMessage: message })
      return activeChatId ? undefined : this.restore()
    }

    const runId = crypto.randomUUID()
    if (isFirst && this.chats.find(activeChatId)?.isTitleGenerated)
      void this.chats.generateTitle(activeChatId, content, runId)
    this.#trackSend(activeChatId, message)
    let isAccepted = false
    const accept = () => {
      isAccepted = true
      unsentTexts.endOutgoing(this.agent, content)
      onAccepted?.(activeChatId)
    }
    const wasReceived = await this.#stream!.send(content, sourceContext, runId, accept, replacedId).catch(
      error => {
        console.error('Failed to send the message:', error)
        toast.error(t('sendMessageFailed'))
        return false
      },
    )
    if (wasReceived) unsentTexts.endOutgoing(this.agent, content)
    else this.#giveBack(message, isAccepted)
  }

  sendPendingMessage(isFirst: boolean) {
    const message = this.#takePendingMessage()
    if (message) void this.send(message, isFirst)
  }

  dropPendingMessage() {
    const { activeChatId } = this.state
    const message = this.#takePendingMessage()
    if (!message) return
    if (message.isOpening && activeChatId) {
      this.store.setState({ activeChatId: null, isNewChat: true })
      void this.chats.discard(activeChatId)
    }
    this.#giveBack(message)
  }

  stop() {
    const { activeChatId } = this.state
    if (activeChatId)
      tracker.track('workspace_chat_stop_click', { thread_id: activeChatId, brand_id: this.agent.brandId })
    this.dropPendingMessage()
    this.#stream?.stop()
  }

  async delete(threadId: string) {
    const chat = this.chats.find(threadId)
    if (!chat) return
    const deletion = this.chats.delete(chat)
    if (this.state.activeChatId === threadId) {
      this.dropPendingMessage()
      // Another conversation shows at once. What the user writes meanwhile would be deleted, too.
      this.store.setState({ activeChatId: null, isNewChat: false })
    }
    await deletion
  }

  async #lastActiveThread(): Promise<string | undefined> {
    await this.chats.load()
    const stored = await this.#workspaceFile.getWorkspace(this.agent.brandId).catch(() => undefined)
    return (this.chats.find(stored?.activeThreadId) ?? this.chats.list[0])?.threadId
  }

  #takePendingMessage() {
    const { pendingMessage } = this.state
    if (pendingMessage) this.store.setState({ pendingMessage: undefined })
    return pendingMessage
  }

  /**
   * Puts a typed message back into the composer, or keeps it for the next time that this account opens the brand. A run
   * can fail before it has saved the message that it had accepted.
   */
  #giveBack({ content, isTyped }: OutgoingMessage, wasAccepted = false) {
    if (!isTyped || !(unsentTexts.endOutgoing(this.agent, content) || wasAccepted)) return
    unsentTexts.add(this.agent, content)
    void this.#showUnsentText()
  }

  async #showUnsentText() {
    // With an expired sign-in, this composer is about to make way for the login page.
    const refreshToken = await desktopAPI.auth.getRefreshToken(this.agent.accountId).catch(() => undefined)
    const text = this.#isOpen && refreshToken !== null && unsentTexts.takeReturned(this.agent)
    if (text) useWorkspaceStore.getState().setComposerInitialMessage(text)
  }

  #trackSend(threadId: string, { content }: OutgoingMessage) {
    const attachments = content.split('<attachment').length - 1
    tracker.track('workspace_chat_send', {
      thread_id: threadId,
      brand_id: this.agent.brandId,
      content_length: content.length,
      has_attachments: attachments > 0,
      attachment_count: attachments,
    })
  }
}
