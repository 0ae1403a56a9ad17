import { randomUUID } from 'node:crypto'
import { appendFile, mkdir, readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { BaseChatModel } from '@langchain/core/language_models/chat_models'
import {
  AIMessage,
  type BaseMessage,
  getBufferString,
  HumanMessage,
  SystemMessage,
  ToolMessage,
} from '@langchain/core/messages'
import { Command } from '@langchain/langgraph'
import { createMiddleware } from 'langchain'
import { z } from 'zod'
import { sliceText } from '../../common/slice-text'
import { getConversationDir } from '../files/conversation-files'
import { log } from '../log'
import { isContentRefused, isHistoryTooLong } from '../runs/run-error'
import { REFUSED_HISTORY, summaryMessage, summaryPrompt } from './library-texts'
import { withoutRefusedQuestions } from './refused-content'
import { estimateTokens } from './token-estimate'

/** A longer history is summarised even if the model accepts it. */
const LONGEST_HISTORY_TOKENS = 170_000
/** The latest messages stay as they are, unless they alone are too long. */
const KEPT_MESSAGES = 6
/**
 * How many characters of the history the model gets to summarise. The later attempts are for small context windows and
 * for replies without a word.
 */
const SUMMARISED_LENGTHS = [180_000, 50_000, 15_000]
const LONGEST_QUOTE = 10_000

/**
 * Shortening a message changes the beginning of the next request, and the provider charges in full for all that follows
 * a change. Many messages are therefore shortened at once, at every fifteenth, and the latest ten never.
 */
const SHORTENED_AT_ONCE = 15
const LATEST_MESSAGES = 10
const LONGEST_AGED_ARGUMENT = 2000
const PICTURE_LEFT_OUT = '（较早的图片已略去，需要时请重新读取）'

interface Summary {
  /** The number of messages that the summary covers. */
  cutoffIndex: number
  summaryMessage: BaseMessage
  /** The file that holds the covered messages in full. */
  filePath: string | null
}

/** Deletes the files of earlier versions, each of which holds text of several conversations. */
export async function deleteSharedHistoryFiles(projectRoot: string) {
  const folder = join(projectRoot, 'conversation_history')
  const names = await readdir(folder).catch(() => [])
  for (const name of names) if (/^session_\w+\.md$/.test(name)) await rm(join(folder, name), { force: true })
}

/**
 * Keeps a conversation going when its history is too long for the model, or when the provider no longer accepts what it
 * says. The thread itself keeps every message.
 */
export const createSummaryMiddleware = (conversationsDir: string | undefined) =>
  createMiddleware({
    name: 'SummaryMiddleware',
    // The library hides fields with an underscore from sub-agents.
    stateSchema: z.object({ _summarizationEvent: z.custom<Summary>().optional() }),
    wrapModelCall: async (request, handler) => {
      const { model, tools, systemMessage, runtime } = request
      const messages = withoutRefusedQuestions(request.messages)
      const threadDir = conversationsDir && getConversationDir(conversationsDir, threadIdOf(runtime))
      const latest = request.state._summarizationEvent
      const isUsable = latest && coversSameMessages(latest, messages)
      if (latest?.filePath && !isUsable && threadDir)
        await rm(join(threadDir, latest.filePath), { force: true })
      const earlier = isUsable ? latest : undefined

      const send = (history: BaseMessage[]) => handler({ ...request, messages: history })
      const history = historyFor(messages, earlier)
      let failure: unknown
      if (estimateTokens([systemMessage, ...history], tools) < LONGEST_HISTORY_TOKENS)
        try {
          return await send(history)
        } catch (error) {
          if (!isHistoryTooLong(error) && !isContentRefused(error)) throw error
          failure = error
        }

      const isRefused = isContentRefused(failure)
      const sinceQuestion = messages.length - messages.findLastIndex(HumanMessage.isInstance)
      for (const keptCount of isRefused ? [sinceQuestion] : [KEPT_MESSAGES, 0]) {
        const cutoffIndex = findCutoff(messages, keptCount)
        const covered = messages
          .slice(earlier?.cutoffIndex, cutoffIndex)
          .filter(message => !SystemMessage.isInstance(message))
        const isLonePrompt = covered.length === 1 && cutoffIndex === messages.length
        if (covered.length === 0 || isLonePrompt) continue
        const filePath = earlier?.filePath ?? (threadDir ? `/conversation_history/${randomUUID()}.md` : null)
        const text = isRefused ? REFUSED_HISTORY : await summarise(model as BaseChatModel, earlier, covered)
        const summary: Summary = {
          cutoffIndex,
          summaryMessage: new HumanMessage({
            content: summaryMessage(text, filePath, coveredQuestion(messages, cutoffIndex)),
            additional_kwargs: { last_covered_id: messages[cutoffIndex - 1].id },
          }),
          filePath,
        }
        try {
          await send(historyFor(messages, summary))
        } catch (error) {
          if (!isHistoryTooLong(error)) throw error
          failure = error
          continue
        }
        if (threadDir && filePath) await saveHistory(join(threadDir, filePath), covered)
        return new Command({ update: { _summarizationEvent: summary } })
      }
      if (failure) throw failure
      return send(history)
    },
  })

const threadIdOf = ({ configurable }: { configurable?: Record<string, unknown> }) =>
  String(configurable?.thread_id)

/** The user may have deleted some of the covered messages, which the agent must then not remember. */
function coversSameMessages({ cutoffIndex, summaryMessage }: Summary, messages: BaseMessage[]) {
  const lastId = summaryMessage.additional_kwargs.last_covered_id
  return Boolean(lastId) && lastId === messages[cutoffIndex - 1]?.id
}

/** Returns what the model reads in place of all messages. Of the brand contexts, which every run adds, only the last. */
function historyFor(messages: BaseMessage[], { cutoffIndex, summaryMessage }: Partial<Summary> = {}) {
  const brandContext = messages.findLast(SystemMessage.isInstance)
  const conversation = messages.slice(cutoffIndex).filter(message => !SystemMessage.isInstance(message))
  // The model has not seen yet what follows its last answer, which can be dozens of pictures.
  const seenCount = conversation.findLastIndex(AIMessage.isInstance) + 1
  const agedCount = Math.max(Math.min(conversation.length - LATEST_MESSAGES, seenCount), 0)
  const shortenedCount = agedCount - (agedCount % SHORTENED_AT_ONCE)
  return [
    ...(brandContext ? [brandContext] : []),
    ...(summaryMessage ? [summaryMessage] : []),
    ...conversation.slice(0, shortenedCount).map(shortenAged),
    ...conversation.slice(shortenedCount),
  ]
}

/** Leaves out what the agent can read again: older pictures, and what it has written into files. */
function shortenAged(message: BaseMessage): BaseMessage {
  if (ToolMessage.isInstance(message) && Array.isArray(message.content)) {
    const { tool_call_id, name } = message
    return new ToolMessage({ tool_call_id, name, content: message.text || PICTURE_LEFT_OUT })
  }
  if (!AIMessage.isInstance(message)) return message
  const shorten = (value: unknown) =>
    typeof value === 'string' && value.length > LONGEST_AGED_ARGUMENT
      ? `${sliceText(value, 0, 20)}...(argument truncated)`
      : value
  const { id, content, additional_kwargs, tool_calls = [] } = message
  if (!tool_calls.some(({ name }) => ['write_file', 'edit_file'].includes(name))) return message
  return new AIMessage({
    id,
    content,
    additional_kwargs,
    tool_calls: tool_calls.map(call => ({
      ...call,
      args: Object.fromEntries(Object.entries(call.args).map(([name, value]) => [name, shorten(value)])),
    })),
  })
}

/** Returns the index of the first message that stays. The results of a tool call stay with it. */
function findCutoff(messages: BaseMessage[], keptCount: number) {
  let index = Math.max(messages.length - keptCount, 0)
  while (ToolMessage.isInstance(messages[index])) index--
  return index
}

/** Returns the question that the agent is working on if it is covered, because a summary loses some of its details. */
function coveredQuestion(messages: BaseMessage[], cutoffIndex: number) {
  const index = messages.findLastIndex(HumanMessage.isInstance)
  return index < cutoffIndex ? sliceText(messages[index]?.text ?? '', 0, LONGEST_QUOTE) : ''
}

async function summarise(model: BaseChatModel, earlier: Summary | undefined, messages: BaseMessage[]) {
  for (const length of SUMMARISED_LENGTHS)
    try {
      const prompt = summaryPrompt(transcriptOf(earlier, messages, length))
      const { text } = await model.invoke([new HumanMessage(prompt)])
      if (text.trim()) return text.trim()
      log.warn('[Summary] The model returned an empty summary')
    } catch (error) {
      if (isHistoryTooLong(error)) continue
      log.warn('[Summary] The model wrote no summary, so the shortened conversation takes its place:', error)
      break
    }
  return transcriptOf(earlier, messages, SUMMARISED_LENGTHS.at(-1)!)
}

/** Returns the conversation in at most `length` characters. The longest messages lose their ends first. */
function transcriptOf(earlier: Summary | undefined, messages: BaseMessage[], length: number) {
  const beginning = sliceText(earlier?.summaryMessage.text ?? '', 0, length / 2)
  const texts = messages.map(message => getBufferString([message]))
  const longest = longestFitting(texts, length - beginning.length)
  return [beginning, ...texts.map(text => sliceText(text, 0, longest))].join('\n')
}

/** Returns the length to which the longest texts must be cut so that all together have `total` characters. */
function longestFitting(texts: string[], total: number) {
  const lengths = texts.map(text => text.length).sort((a, b) => a - b)
  for (const [index, length] of lengths.entries()) {
    const share = total / (lengths.length - index)
    if (length > share) return share
    total -= length
  }
}

async function saveHistory(path: string, messages: BaseMessage[]) {
  try {
    await mkdir(dirname(path), { recursive: true })
    await appendFile(path, `${getBufferString(messages)}\n\n`)
  } catch (error) {
    log.warn('[Summary] The summarised messages could not be saved:', error)
  }
}
