import type { WorkerCommand, WorkerRequest } from '../common/agent/messages'
import { WORKER_VARIABLES } from '../common/agent/worker-environment'
import { AppError } from '../common/app-error'
import { errorMessage } from '../common/error-message'
import { readAccessTokenFromFile, TokenRefreshes } from './access-token'
import { type Conversations, createConversations } from './conversations'
import { DomainRequests } from './domain-requests'
import { log } from './log'
import type { RuntimeService, ServiceOptions } from './main'
import { TransportStreams } from './streams/transport-streams'
import { TransportMethods } from './transport-methods'

/** Builds the agent and returns the handler of the main process's commands, even if the build fails. */
export async function createRuntimeService(options: ServiceOptions): Promise<RuntimeService> {
  const { sendMessage, accountId } = options
  sendMessage({ type: 'RuntimeHealth', status: 'starting' })

  const tokenFile = process.env[WORKER_VARIABLES.accessTokenFilePath]
  delete process.env[WORKER_VARIABLES.accessTokenFilePath]
  const refreshes = new TokenRefreshes(sendMessage)
  const tokens = {
    getAccessToken: (minimumSeconds?: number) => readAccessTokenFromFile(tokenFile, minimumSeconds),
    requestTokenRefresh: () => refreshes.request(accountId),
  }
  const domainRequests = new DomainRequests(sendMessage)
  const streams = new TransportStreams(sendMessage)

  let agent: { conversations: Conversations; methods: TransportMethods } | undefined
  try {
    const conversations = await createConversations({ ...options, ...tokens, domainRequests, streams })
    agent = {
      conversations,
      methods: new TransportMethods({ conversations, streams, tokens, domainRequests }),
    }
    sendMessage({ type: 'RuntimeHealth', status: 'ready' })
  } catch (error) {
    log.error('[RuntimeService] The agent could not be built:', error)
    sendMessage({ type: 'RuntimeHealth', status: 'degraded', detail: errorMessage(error) })
  }

  function requireAgent() {
    if (!agent) throw new AppError('runtime_not_ready', 'Runtime 未就绪')
    return agent
  }

  /** Returns the command's result. */
  async function run(command: WorkerRequest): Promise<unknown> {
    switch (command.type) {
      case 'TransportRequest':
        return requireAgent().methods.call(command.payload)
      case 'OpenTransportStream':
        requireAgent()
        streams.register(command.streamId, command.threadId)
        return { streamId: command.streamId }
      case 'CloseTransportStream':
      case 'StreamUnsubscribe':
        streams.unregister(command.streamId)
        return null
      case 'CancelRun':
        await agent?.methods.cancelRun(command.threadId, command.runId)
        return null
      case 'GenerateTitle':
        return { title: await requireAgent().conversations.generateTitle(command) }
      default:
        throw new AppError('unknown_command', `未知命令类型: ${(command as WorkerCommand).type}`)
    }
  }

  async function handleCommand(command: WorkerCommand) {
    if (command.type === 'AgentDomainResponse') return domainRequests.settle(command)
    if (command.type === 'TokenRefreshResponse') return refreshes.settle(command)
    if (command.type === 'Shutdown') {
      sendMessage({ type: 'RuntimeHealth', status: 'stopping' })
      return stop()
    }
    const reply = { type: 'CommandResult', requestId: command.requestId ?? '' } as const
    try {
      sendMessage({ ...reply, ok: true, result: await run(command) })
    } catch (error) {
      if (!(error instanceof AppError)) throw error
      sendMessage({ ...reply, ok: false, error: { code: error.code, message: error.message } })
    }
  }

  const stop = async () => agent?.methods.close()

  return { handleCommand, stop }
}
