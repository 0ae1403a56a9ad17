import type { BaseChatModel } from '@langchain/core/language_models/chat_models'
import type { StructuredToolInterface } from '@langchain/core/tools'
import { type CompiledGraph, MessagesDeltaValue, StateSchema } from '@langchain/langgraph'
import { createDeepAgent, GENERAL_PURPOSE_SUBAGENT, type SubAgent } from 'deepagents'
import { toolRetryMiddleware } from 'langchain'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { SendMessage } from '../../common/agent/messages'
import { type AgentFolders, createAgentFiles, SKILLS_ROUTE } from '../files/agent-files'
import type { Acquire } from '../model/limiter'
import type { Persistence } from '../persistence/persistence'
import { unwrapRunError } from '../runs/run-error'
import { createFaultyToolCallMiddleware } from './faulty-tool-calls'
import { createFileToolsMiddleware } from './file-tools'
import { createMessageTimeMiddleware } from './message-times'
import { createPostPromptMiddleware } from './post-prompt'
import { createSkillListMiddleware } from './skill-list'
import { createSubAgentLimiterMiddleware } from './sub-agent-limiter'
import { createSummaryMiddleware } from './summaries'
import { BRAND_ASSISTANT_SYSTEM_PROMPT } from './system-prompt'

/** What the worker uses of the agent. The library's own type declares the state methods as unusable. */
export type AgentGraph = Pick<
  CompiledGraph<string>,
  'stream' | 'invoke' | 'getState' | 'getStateHistory' | 'updateState'
>

interface Dependencies {
  brandId: string
  folders: AgentFolders
  model: BaseChatModel
  tools: StructuredToolInterface[]
  persistence: Persistence
  acquireSubAgentSlot: Acquire
  sendMessage: SendMessage
}

/** Assembles the brand's agent. The library adds the file tools, the to-do list, sub-agents and summaries. */
export function createVelMoraAgent(dependencies: Dependencies): AgentGraph {
  const { brandId, folders, model, tools, persistence, acquireSubAgentSlot, sendMessage } = dependencies
  const { ENABLE_WEB_SEARCH, ENABLE_WEB_EXTRACTOR, ENABLE_CODE_INTERPRETER } = LLM_CONFIG
  const providerTools = [ENABLE_WEB_SEARCH, ENABLE_WEB_EXTRACTOR, ENABLE_CODE_INTERPRETER].filter(
    tool => !!tool,
  )

  const backend = createAgentFiles(folders)
  const abilities = { model, tools: [...tools, ...providerTools], skills: [SKILLS_ROUTE] }
  const libraryReplacements = [
    createSkillListMiddleware(backend),
    createFileToolsMiddleware(backend),
    createSummaryMiddleware(backend, folders.projectRoot),
  ]

  return createDeepAgent({
    name: `velmora-agent-${brandId}`,
    ...abilities,
    systemPrompt: BRAND_ASSISTANT_SYSTEM_PROMPT,
    backend,
    // The library's own general-purpose sub-agent would end at its first faulty tool call.
    subagents: [
      {
        ...GENERAL_PURPOSE_SUBAGENT,
        ...abilities,
        tools: abilities.tools as SubAgent['tools'],
        middleware: [...libraryReplacements, createFaultyToolCallMiddleware()],
      },
    ],
    interruptOn: {},
    checkpointer: persistence.checkpointer,
    store: persistence.store,
    // Each checkpoint then stores only the new messages instead of the whole conversation.
    stateSchema: new StateSchema({ messages: MessagesDeltaValue }),
    middleware: [
      ...libraryReplacements,
      createSubAgentLimiterMiddleware(acquireSubAgentSlot, sendMessage),
      createPostPromptMiddleware(),
      createMessageTimeMiddleware(),
      toolRetryMiddleware({
        maxRetries: 0,
        onFailure: error => `Error: ${unwrapRunError(error).message}`,
      }),
      createFaultyToolCallMiddleware(),
    ],
  }) as unknown as AgentGraph
}
