import { randomUUID } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { BaseMessage } from '@langchain/core/messages'
import { isCommand } from '@langchain/langgraph'
import { type BackendProtocolV2, createSummarizationMiddleware } from 'deepagents'
import { getConversationDir } from '../files/conversation-files'
import { SUMMARY_PROMPT } from './library-texts'

/**
 * How much of a long history is summarised. With the library's limit of 4,000 the agent forgets what the user wanted.
 * The library counts four characters as a token, so a Chinese history of this length still fits into 128K real tokens.
 */
const SUMMARISED_TOKENS = 45_000

/** The library's record of what it has summarised. */
interface Summary {
  /** The number of messages that the summary covers. */
  cutoffIndex: number
  summaryMessage: BaseMessage
  /** The file that holds the covered messages in full. */
  filePath: string | null
}

interface SummaryState {
  _summarizationEvent?: Summary
  /** Names the file. */
  _summarizationSessionId?: string
}

/** Deletes the files of earlier versions, each of which holds text of several conversations. */
export async function deleteSharedHistoryFiles(projectRoot: string) {
  const folder = join(projectRoot, 'conversation_history')
  const names = await readdir(folder).catch(() => [])
  for (const name of names) if (/^session_\w+\.md$/.test(name)) await rm(join(folder, name), { force: true })
}

const lastCoveredId = (messages: BaseMessage[], { cutoffIndex }: Summary) => messages[cutoffIndex - 1]?.id

/**
 * Replaces the library's middleware of the same name. That one counts the covered messages but does not notice when
 * some of them are deleted, and would then hide as many new ones from the model.
 */
export function createSummaryMiddleware(backend: BackendProtocolV2, conversationsDir: string | undefined) {
  const middleware = createSummarizationMiddleware({
    backend,
    trimTokensToSummarize: SUMMARISED_TOKENS,
    summaryPrompt: SUMMARY_PROMPT,
  })
  const summarise = middleware.wrapModelCall!
  middleware.wrapModelCall = async (request, handler) => {
    const { messages, runtime } = request
    let state: SummaryState = request.state
    const summary = state._summarizationEvent
    const coveredId = summary?.summaryMessage.additional_kwargs.last_covered_id
    if (!summary || !coveredId || coveredId !== lastCoveredId(messages, summary)) {
      if (summary?.filePath && conversationsDir) {
        const folder = getConversationDir(conversationsDir, String(runtime.configurable?.thread_id))
        await rm(join(folder, summary.filePath), { force: true })
      }
      state = { ...state, _summarizationEvent: undefined, _summarizationSessionId: randomUUID() }
    }
    const result = await summarise({ ...request, state: state as typeof request.state }, handler)
    const created = isCommand(result) && (result.update as SummaryState)._summarizationEvent
    if (created) created.summaryMessage.additional_kwargs.last_covered_id = lastCoveredId(messages, created)
    return result
  }
  return middleware
}
