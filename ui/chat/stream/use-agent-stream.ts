import { useEffect, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { toast } from 'sonner'
import { agentTransport, browserAPI } from '../../bridge'
import type { ChatMessage } from '../message'
import { IpcAgentClient } from './agent-client'
import { idsOfTurn, type RunOptions, ThreadStream } from './thread-stream'
import type { ThreadAddress } from './worker-request'

export type AgentStreamActions = ReturnType<typeof createActions> & {
  /** Loads the thread again over a new stream, from a new worker if the present one is broken. */
  retry(): Promise<void>
  rawStream: ThreadStream
}

/** Binds the page to one thread of a brand's agent. */
export function useAgentStream({ threadId, brandId, accountId }: ThreadAddress) {
  const [transportVersion, setTransportVersion] = useState(0)
  const binding = useMemo(() => {
    const { threads } = new IpcAgentClient({ brandId, accountId })
    const stream = new ThreadStream({ threads, threadId, onCompleted: closeBrowser })
    return { stream, thread: { threadId, brandId, accountId }, transportVersion }
  }, [threadId, brandId, accountId, transportVersion])
  const { stream } = binding
  useEffect(() => stream.attach(), [stream])
  useEffect(relayAgentEvents, [])

  // An action works on the thread that is in view when it is called, however long the caller has held it.
  const current = useRef(binding)
  useLayoutEffect(() => {
    current.current = binding
  })
  const [actions] = useState(() => ({
    ...createActions(() => current.current),
    async retry() {
      const { brandId, accountId } = current.current.thread
      await agentTransport
        .restartIfBroken({ brandId, accountId })
        .catch(error => console.error('Failed to check the worker:', error))
      setTransportVersion(version => version + 1)
    },
  }))

  return {
    state: useSyncExternalStore(stream.store.subscribe, stream.store.getSnapshot),
    actions: useMemo((): AgentStreamActions => ({ ...actions, rawStream: stream }), [actions, stream]),
  }
}

function createActions(current: () => { stream: ThreadStream; thread: ThreadAddress }) {
  function submit(
    input: { messages: ChatMessage[] },
    options: RunOptions = {},
    onAccepted?: () => void,
    replacedId?: string,
  ) {
    const { stream, thread } = current()
    const configurable = { ...options.config?.configurable, brand_id: thread.brandId }
    const config = { ...options.config, configurable }
    return stream.submit(input, { ...options, config }, onAccepted, replacedId)
  }

  return {
    submit,

    /**
     * Sends the user's message. Resolves at the end of the run, with false if the agent has not kept it; `onAccepted`
     * is called as soon as the run has begun. The message replaces the user's message `replacedId` and its answer.
     */
    send: (
      content: string,
      configurable?: object,
      runId?: string,
      onAccepted?: () => void,
      replacedId?: string,
    ) =>
      submit(
        { messages: [{ type: 'human', content, additional_kwargs: { timestamp: Date.now() } }] },
        { config: { configurable: { ...configurable, ...(runId && { run_id: runId }) } } },
        onAccepted,
        replacedId,
      ),

    stop() {
      const { stream, thread } = current()
      stream.stop()
      agentTransport.cancelRun(thread).catch(error => console.error('Failed to cancel the run:', error))
      closeBrowser()
    },

    respond: (...args: Parameters<ThreadStream['respond']>) => current().stream.respond(...args),

    /** Removes a message of the user together with its answer. Returns whether they are gone. */
    async deleteMessagesFrom(humanMessageId: string, messages: ChatMessage[]) {
      const ids = idsOfTurn(humanMessageId, messages)
      if (ids.length > 0) return current().stream.removeMessages(ids)
      console.warn('The message to delete was not found:', humanMessageId)
      return false
    },
  }
}

function closeBrowser() {
  browserAPI
    .close({ preserveIfUserControl: true })
    .catch(error => console.warn('Failed to close the embedded browser:', error))
}

/** Tells the rest of the page when an agent has changed stored data, and the user when it has lost some. */
const relayAgentEvents = () =>
  agentTransport.onAppEvent((_, event) => {
    if (event.type === 'ConversationsLost')
      toast.warning('这个品牌的对话记录文件已损坏，以前的对话内容无法显示', {
        description: '您可以继续对话，知识库和品牌数据不受影响。损坏的文件仍保留在数据目录中。',
        duration: Number.POSITIVE_INFINITY,
        closeButton: true,
      })
    if (event.type === 'DiskFull')
      toast.error('磁盘空间不足，对话无法保存', {
        id: 'conversation-disk-full',
        description: '请清理磁盘后重试。',
        duration: Number.POSITIVE_INFINITY,
        closeButton: true,
      })
    if (event.type === 'DomainDataSynced')
      window.dispatchEvent(new CustomEvent('sync-domain-data', { detail: { domain: event.domain } }))
  })
