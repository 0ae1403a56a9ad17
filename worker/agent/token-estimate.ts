import { AIMessage, type BaseMessage } from '@langchain/core/messages'
import { convertToOpenAITool } from '@langchain/core/utils/function_calling'

type Tool = Parameters<typeof convertToOpenAITool>[0]

const FIRST_WIDE_CHARACTER = 0x2e80
const toolTokens = new WeakMap<object, number>()

/** A Chinese character is about one token. Of other texts, four characters are. */
function tokensIn(text: string) {
  let wideCount = 0
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) >= FIRST_WIDE_CHARACTER) wideCount++
  return wideCount + (text.length - wideCount) / 4
}

function tokensOfTool(tool: object) {
  const tokens = toolTokens.get(tool) ?? tokensIn(JSON.stringify(convertToOpenAITool(tool as Tool)))
  toolTokens.set(tool, tokens)
  return tokens
}

/** Estimates the length of a request without its pictures. */
export function estimateTokens(messages: readonly BaseMessage[], tools: readonly object[]): number {
  const ofMessages = messages.map(message => {
    const calls = AIMessage.isInstance(message) && message.tool_calls?.length ? message.tool_calls : undefined
    return tokensIn(message.text) + (calls ? tokensIn(JSON.stringify(calls)) : 0)
  })
  return [...ofMessages, ...tools.map(tokensOfTool)].reduce((sum, tokens) => sum + tokens, 0)
}
