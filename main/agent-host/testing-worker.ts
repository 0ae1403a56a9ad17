// A worker for tests. It uses the real entry, channel and transports, and can simulate faults.
import type { WorkerCommand } from '../../common/agent/messages'
import { TokenRefreshes } from '../../worker/access-token'
import { DomainRequests } from '../../worker/domain-requests'
import { main } from '../../worker/main'

await main(async ({ sendMessage, accountId }) => {
  const domainRequests = new DomainRequests(sendMessage)
  const refreshes = new TokenRefreshes(sendMessage)
  const never = () => new Promise(() => {})
  let stop: () => Promise<any> = async () => {}
  const failure = ({ code, message }: any) => ({ code, message })

  /** The transport methods, each called with the request's `params`. */
  const methods: Record<string, (params: any) => unknown> = {
    describe: () => ({ pid: process.pid, env: process.env }),
    hang: never,
    /** Replies and then blocks the whole process. */
    freeze: () => void setTimeout(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0), 50),
    crash: () => {
      for (const text of ['first', 'second']) void Promise.reject(new Error(text))
    },
    hangAtEnd: () => void (stop = never),
    post: messages => messages.forEach(sendMessage),
    ask: ([method, payload, options]) => domainRequests.send(method, payload, options).catch(failure),
    refresh: account => refreshes.request(account ?? accountId).catch(failure),
    flood: ({ streamId, count, data }) => {
      for (let seq = 0; seq < count; seq++) {
        const params = { namespace: [], timestamp: Date.now(), data }
        sendMessage({
          type: 'TransportStreamChunk',
          streamId,
          chunk: { type: 'event', seq, method: 'messages', params },
        })
      }
    },
  }

  async function handleCommand(command: WorkerCommand) {
    if (command.type === 'Shutdown') return
    if (command.type === 'AgentDomainResponse') return domainRequests.settle(command)
    if (command.type === 'TokenRefreshResponse') return refreshes.settle(command)
    if (command.type === 'CancelRun') domainRequests.abandonThread(command.threadId)
    const result =
      command.type === 'TransportRequest' ? await methods[command.method](command.payload.params) : null
    sendMessage({ type: 'CommandResult', requestId: command.requestId, ok: true, result })
  }

  if (process.env.TEST_WORKER_START === 'exit') process.exit(3)
  if (process.env.TEST_WORKER_START === 'hang') await never()
  sendMessage({ type: 'RuntimeHealth', status: 'ready' })
  return { handleCommand, stop: () => stop() }
})
