import type { BaseChatModel } from '@langchain/core/language_models/chat_models'
import type { StructuredToolInterface } from '@langchain/core/tools'
import { type CompiledGraph, MessagesDeltaValue, StateSchema } from '@langchain/langgraph'
import {
  createPatchToolCallsMiddleware,
  createSubAgentMiddleware,
  GENERAL_PURPOSE_SUBAGENT,
  type SubAgent,
} from 'deepagents'
import { createAgent, todoListMiddleware, toolRetryMiddleware } from 'langchain'
import { LLM_CONFIG } from '../../common/agent/llm-config'
import type { SendMessage } from '../../common/agent/messages'
import { OUTWARD_TOOLS } from '../../common/agent/outward-tools'
import { type AgentFolders, createAgentFiles } from '../files/agent-files'
import type { Acquire } from '../model/limiter'
import type { Persistence } from '../persistence/persistence'
import { unwrapRunError } from '../runs/run-error'
import { createFaultyToolCallMiddleware } from './faulty-tool-calls'
import { createFileToolsMiddleware } from './file-tools'
import { TASK_DESCRIPTION, TODO_LIST_DESCRIPTION } from './library-texts'
import { createMessageTimeMiddleware } from './message-times'
import { createPostPromptMiddleware } from './post-prompt'
import { createRefusedResultMiddleware } from './refused-content'
import { createRepeatedFailureMiddleware } from './repeated-failures'
import { createSkillListMiddleware } from './skill-list'
import { createSubAgentLimiterMiddleware } from './sub-agent-limiter'
import { createSummaryMiddleware } from './summaries'
import { BRAND_ASSISTANT_SYSTEM_PROMPT, SUB_AGENT_RULES } from './system-prompt'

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

/** The library's own limit would end a brand analysis in the middle. */
const MOST_STEPS = 10_000

/** Assembles the brand's agent. The order of the middleware is also the order of their texts in the system message. */
export function createVelMoraAgent(dependencies: Dependencies): AgentGraph {
  const { brandId, folders, model, tools, persistence, acquireSubAgentSlot, sendMessage } = dependencies
  const { ENABLE_WEB_SEARCH, ENABLE_WEB_EXTRACTOR, ENABLE_CODE_INTERPRETER } = LLM_CONFIG
  const providerTools = [ENABLE_WEB_SEARCH, ENABLE_WEB_EXTRACTOR, ENABLE_CODE_INTERPRETER].filter(
    tool => !!tool,
  )

  const backend = createAgentFiles(folders)
  const abilities = { model, tools: [...tools, ...providerTools] as SubAgent['tools'] }
  const instructions = [
    // The first one sees each result as the conversation stores it.
    createRepeatedFailureMiddleware(),
    todoListMiddleware({ toolDescription: TODO_LIST_DESCRIPTION, systemPrompt: '' }),
    createSkillListMiddleware(backend),
    createFileToolsMiddleware(backend),
  ] as const
  const historyCare = [
    createSummaryMiddleware(folders.conversationsDir),
    createRefusedResultMiddleware(),
    // The library would also store a result for a call that was stopped, which the window would show as a success.
    { ...createPatchToolCallsMiddleware(), beforeAgent: undefined },
  ] as const
  const subAgents = createSubAgentMiddleware({
    defaultModel: model,
    generalPurposeAgent: false,
    systemPrompt: null,
    taskDescription: TASK_DESCRIPTION,
    subagents: [
      {
        ...GENERAL_PURPOSE_SUBAGENT,
        ...abilities,
        tools: abilities.tools!.filter(({ name }) => !OUTWARD_TOOLS.includes(String(name))),
        systemPrompt: `${GENERAL_PURPOSE_SUBAGENT.systemPrompt}\n\n${SUB_AGENT_RULES}`,
        middleware: [
          ...instructions,
          ...historyCare,
          createPostPromptMiddleware(),
          createFaultyToolCallMiddleware(),
        ],
      },
    ],
  })

  const agent = createAgent({
    name: `velmora-agent-${brandId}`,
    ...abilities,
    systemPrompt: BRAND_ASSISTANT_SYSTEM_PROMPT,
    checkpointer: persistence.checkpointer,
    store: persistence.store,
    // Each checkpoint then stores only the new messages instead of the whole conversation.
    stateSchema: new StateSchema({ messages: MessagesDeltaValue }),
    middleware: [
      ...instructions,
      subAgents,
      ...historyCare,
      createSubAgentLimiterMiddleware(acquireSubAgentSlot, sendMessage),
      createPostPromptMiddleware(),
      createMessageTimeMiddleware(),
      toolRetryMiddleware({
        maxRetries: 0,
        onFailure: error => `Error: ${unwrapRunError(error).message}`,
      }),
      createFaultyToolCallMiddleware(),
    ],
  })
  return agent.withConfig({ recursionLimit: MOST_STEPS }) as unknown as AgentGraph
}
