// A brand's agent on real files and databases, talking to a scripted model over HTTP.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { WorkerMessage } from '../common/agent/messages'
import { createConversations, type Dependencies } from './conversations'
import { DomainRequests } from './domain-requests'
import { TransportStreams } from './streams/transport-streams'

export const ALL_CHANNELS = ['values', 'updates', 'messages', 'tools', 'input', 'lifecycle']

export interface TestAgentOptions extends Partial<Dependencies> {
  /** The main process's reply to a domain request. By default every limit is granted. */
  serve?(method: string): unknown
}

export async function startAgent(proxyUrl: string, { serve, ...overrides }: TestAgentOptions = {}) {
  process.env.VELMORA_LLM_PROXY_URL = proxyUrl
  const folder = mkdtempSync(join(tmpdir(), 'velmora-agent-'))
  for (const name of ['brand', 'skills', 'screenshots']) mkdirSync(join(folder, name))
  const sent: any[] = []

  async function receive(message: WorkerMessage) {
    sent.push(JSON.parse(JSON.stringify(message)))
    if (message.type !== 'AgentDomainRequest') return
    const result = (await serve?.(message.method)) ?? { ok: true, activeCount: 1, pendingCount: 0 }
    domainRequests.settle({ requestId: message.requestId, ok: true, result })
  }

  const domainRequests = new DomainRequests(receive)
  const streams = new TransportStreams(receive)
  const conversations = await createConversations({
    accountId: 'account-1',
    brandId: 'brand-1',
    projectRoot: join(folder, 'brand'),
    skillsDir: join(folder, 'skills'),
    screenshotsDir: join(folder, 'screenshots'),
    checkpointerDbPath: join(folder, 'checkpointer.db'),
    storeDbPath: join(folder, 'store.db'),
    getAccessToken: () => 'stored',
    requestTokenRefresh: async () => 'fresh',
    sendMessage: receive,
    domainRequests,
    streams,
    ...overrides,
  })

  const events = (streamId = 'stream'): any[] =>
    sent.filter(message => message.streamId === streamId && message.chunk).map(({ chunk }) => chunk)
  const dataOf = (method: string, streamId?: string): any[] =>
    events(streamId).flatMap(event => (event.method === method ? [event.params.data] : []))

  return {
    ...conversations,
    folder,
    sent,
    streams,
    events,
    dataOf,
    listen(streamId = 'stream') {
      streams.register(streamId, 'thread')
      streams.subscribe(streamId, { channels: ALL_CHANNELS })
    },
    prompt: (content: string, configurable?: object) =>
      conversations.startRun('thread', {
        input: { messages: [{ type: 'human', content }] },
        config: { configurable },
        brandId: 'brand-1',
      }),
    /** Returns the stored messages without the brand context. */
    async messages(): Promise<any[]> {
      const { messages = [] } = JSON.parse(JSON.stringify(await conversations.getState('thread'))).values
      return messages.filter((message: any) => message.type !== 'system')
    },
    streamedText: (streamId?: string) =>
      dataOf('messages', streamId)
        .map(({ delta }) => delta?.text ?? '')
        .join(''),
    appEvents: (type: string): any[] => sent.flatMap(({ event }) => (event?.type === type ? [event] : [])),
    domainMethods: (): string[] =>
      sent.flatMap(({ type, method }) =>
        type === 'AgentDomainRequest' ? [method.replace('concurrency:', '')] : [],
      ),
    async stop() {
      await conversations.stopRun('thread')
      conversations.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
