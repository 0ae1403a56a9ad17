import { setMaxListeners } from 'node:events'
import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { SendMessage, WorkerIdentity } from '../common/agent/messages'
import type { StateSnapshot } from '../common/agent/protocol'
import { errorMessage } from '../common/error-message'
import { createVelMoraAgent } from './agent/create-agent'
import { deleteSharedHistoryFiles } from './agent/summaries'
import type { DomainRequests } from './domain-requests'
import { getConversationDir } from './files/conversation-files'
import { log } from './log'
import type { AccessTokens } from './model/access-key'
import { createLimiter } from './model/limiter'
import { createModels } from './model/models'
import { generateTitleByLLM } from './model/title'
import { type DatabasePaths, initializePersistence, type Persistence } from './persistence/persistence'
import { type ResumeRequest, type RunRequest, SessionManager } from './runs/session-manager'
import { Threads } from './runs/threads'
import type { TransportStreams } from './streams/transport-streams'
import { createAgentTools } from './tools'
import { runWithUsageContext } from './usage-context'

// The agent library adds an abort listener per step to signals of its own. They end with the run, so Node's warning of
// a leak would only fill the log.
setMaxListeners(0)

export interface Dependencies extends WorkerIdentity, DatabasePaths, AccessTokens {
  projectRoot: string
  screenshotsDir?: string
  /** Defaults to the folder that the build puts beside the worker script. */
  skillsDir?: string
  sendMessage: SendMessage
  domainRequests: DomainRequests
  streams: TransportStreams
}

/** Builds the brand's agent and returns the operations on its conversations. Throws if the build fails. */
export async function createConversations(dependencies: Dependencies): Promise<Conversations> {
  const { brandId, accountId, projectRoot } = dependencies
  log.info(`[createVelMoraAgent] brandId: ${brandId}, accountId: ${accountId}, projectRoot: ${projectRoot}`)
  const persistence = initializePersistence(dependencies, () =>
    dependencies.sendMessage({ type: 'AppEvent', event: { type: 'ConversationsLost' } }),
  )
  deleteSharedHistoryFiles(projectRoot).catch(error => log.warn('[createVelMoraAgent]', error))
  try {
    return assemble(dependencies, persistence)
  } catch (error) {
    log.error('[createVelMoraAgent] Agent 创建失败:', errorMessage(error))
    persistence.close()
    throw error
  }
}

export type Conversations = ReturnType<typeof assemble>

function assemble(dependencies: Dependencies, persistence: Persistence) {
  const { brandId, projectRoot, screenshotsDir, checkpointerDbPath } = dependencies
  const { sendMessage, domainRequests, streams } = dependencies
  const { skillsDir = join(import.meta.dirname, 'skills') } = dependencies
  const conversationsDir = checkpointerDbPath && join(dirname(checkpointerDbPath), 'conversations')
  const acquireToken = createLimiter('llmToken', domainRequests, dependencies)
  const { model, titleModel } = createModels({ ...dependencies, acquireToken })
  const agent = createVelMoraAgent({
    brandId,
    folders: { projectRoot, skillsDir, screenshotsDir, conversationsDir },
    model,
    tools: createAgentTools(domainRequests),
    persistence,
    acquireSubAgentSlot: createLimiter('subAgentSlot', domainRequests, dependencies),
    sendMessage,
  })
  const { checkpointer } = persistence
  const threads = new Threads(agent)
  const sessions = new SessionManager({ agent, threads, checkpointer, streams, sendMessage })

  return {
    startRun: (threadId: string, request: RunRequest) => sessions.startRun(threadId, request),
    stopRun: (threadId: string) => sessions.stopRun(threadId),
    stopAllRuns: () => sessions.stopAllRuns(),
    hasActiveRun: (threadId: string, runId?: string) => sessions.hasActiveRun(threadId, runId),
    untilIdle: (threadId: string) => sessions.untilIdle(threadId),
    resumeRun: (threadId: string, request: ResumeRequest) => sessions.resumeRun(threadId, request),

    getState: async (threadId: string): Promise<StateSnapshot> => {
      const snapshot = await threads.snapshot(threadId)
      return { ...snapshot, isRunning: sessions.hasActiveRun(threadId) }
    },
    listCheckpoints: (threadId: string, limit?: number) => threads.history(threadId, limit),
    updateState: (threadId: string, values: unknown, asNode?: string) =>
      sessions.inTurn(threadId, async () => {
        await threads.update(threadId, values, asNode)
        return threads.snapshot(threadId)
      }),
    /** Ends the thread's run first, which would otherwise write the thread anew. */
    async deleteThread(threadId: string) {
      await sessions.stopRun(threadId)
      await sessions.inTurn(threadId, async () => {
        threads.dropUnsaved(threadId)
        await checkpointer.deleteThread(threadId)
        if (conversationsDir)
          await rm(getConversationDir(conversationsDir, threadId), { recursive: true, force: true })
      })
    },

    generateTitle: ({ content, runId, brandId }: { content: string; runId: string; brandId: string }) =>
      runWithUsageContext({ run_id: runId, source: 'title_generation', brandId }, () =>
        generateTitleByLLM(content, titleModel),
      ),
    close: () => persistence.close(),
  }
}
