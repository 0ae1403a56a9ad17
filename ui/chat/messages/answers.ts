import { BROKEN_OFF, STOPPED } from '../../../common/finish-reasons'
import { type ChatMessage, extractTextContent, saysNothing } from '../message'
import { getTodosFromToolCall, isTodoCall } from '../tools/todos'
import { extractToolCalls, isOutward } from '../tools/tool-calls'

/** Beside a tool call, a longer text is taken for an answer and not for a remark on the step. */
const LONGEST_REMARK = 80
/** A last message this short, such as "已完成。", often only closes the turn. */
const LONGEST_CLOSING = 12

/** Models often write their answer beside a tool call, where the conversation folds it away. */
function isFolded(message: ChatMessage) {
  const calls = extractToolCalls(message)
  return message.type === 'ai' && calls.length > 0 && !calls.some(isOutward)
}

const textOf = (message: ChatMessage) => extractTextContent(message.content).trim()

function readsLikeAnswer(message: ChatMessage) {
  const text = textOf(message)
  return text.includes('\n') || text.length > LONGEST_REMARK || (text && completesPlan(message))
}

const completesPlan = (message: ChatMessage) =>
  extractToolCalls(message)
    .filter(isTodoCall)
    .map(call => getTodosFromToolCall(call))
    .some(todos => todos.length > 0 && todos.every(({ state }) => state === 'completed'))

/** The parts of a message stay the same objects, so that their rows are not drawn again. */
const partsOf = new WeakMap<ChatMessage, { answer: ChatMessage; step: ChatMessage }>()

function splitMessage(message: ChatMessage) {
  let parts = partsOf.get(message)
  if (!parts) {
    // The reason why the model stopped concerns its tool calls. The text before them is complete.
    const { id, tool_calls, tool_call_chunks, finish_reason, additional_kwargs, ...rest } = message
    const { reasoning_content, tool_calls: functionCalls, ...kwargs } = additional_kwargs ?? {}
    parts = {
      answer: { ...rest, id, additional_kwargs: { ...kwargs, reasoning_content } },
      step: {
        ...rest,
        id: id && `${id}/step`,
        content: '',
        tool_calls,
        tool_call_chunks,
        finish_reason,
        additional_kwargs: { ...kwargs, tool_calls: functionCalls },
      },
    }
    partsOf.set(message, parts)
  }
  return parts
}

/**
 * Finds the answers that would be folded away at the end of a turn. Those in `moved` take the place of a last message
 * without text, and those in `kept` are shown above a last message of a few words.
 */
function findLastWords(messages: ChatMessage[], isSending: boolean) {
  const moved = new Map<ChatMessage, ChatMessage>()
  const kept = new Set<ChatMessage>()
  let latest: ChatMessage | undefined
  messages.forEach((message, index) => {
    if (message.type === 'human') latest = undefined
    if (message.type !== 'ai') return
    const endsTurn = index === messages.length - 1 ? !isSending : messages[index + 1].type === 'human'
    const isComplete = ![BROKEN_OFF, STOPPED].includes(message.finish_reason ?? '')
    const isClosing = endsTurn && isComplete && extractToolCalls(message).length === 0
    if (isClosing && latest && isFolded(latest)) {
      const { length } = textOf(message)
      if (saysNothing(message)) moved.set(message, latest)
      else if (length <= LONGEST_CLOSING && length < textOf(latest).length) kept.add(latest)
    }
    if (!saysNothing(message)) latest = message
  })
  return { moved, kept }
}

/**
 * Makes a message of its own from each answer that stands beside a tool call. If the agent said nothing more after its
 * last tool calls, the last text is its answer and ends the turn.
 */
export function separateAnswers(allMessages: ChatMessage[], isSending: boolean): ChatMessage[] {
  const messages = allMessages.filter(({ type }) => type !== 'system')
  const { moved, kept } = findLastWords(messages, isSending)
  const movedTexts = new Set(moved.values())
  return messages.flatMap(message => {
    const words = moved.get(message)
    if (words) return [message, splitMessage(words).answer]
    if (movedTexts.has(message)) return splitMessage(message).step
    if (!isFolded(message) || !(kept.has(message) || readsLikeAnswer(message))) return message
    const { answer, step } = splitMessage(message)
    return [answer, step]
  })
}

/** Returns what the conversation shows of the agent's turn up to this message. */
export function getShownText(end: ChatMessage, messages: ChatMessage[]): string {
  const until = messages.slice(0, messages.findIndex(({ id }) => id === end.id) + 1)
  return until
    .slice(until.findLastIndex(({ type }) => type === 'human') + 1)
    .filter(message => message.type === 'ai' && !isFolded(message) && !saysNothing(message))
    .map(({ content }) => extractTextContent(content).trim())
    .join('\n\n')
}
