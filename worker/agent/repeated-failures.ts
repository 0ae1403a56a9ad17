import { AIMessage, type BaseMessage, HumanMessage, ToolMessage } from '@langchain/core/messages'
import { createMiddleware } from 'langchain'
import { AppError } from '../../common/app-error'
import { BROKEN_OFF, CUT_OFF } from '../../common/finish-reasons'

/** From this failure on, the result tells the model that the same call has failed before. */
const TOLD_FROM = 3
/** The run ends after so many, because each further one would be another paid request. */
const MOST_FAILURES = 10

type ToolCall = NonNullable<AIMessage['tool_calls']>[number]

const isFailure = (result: unknown): result is ToolMessage =>
  ToolMessage.isInstance(result) && result.status === 'error'

const isIncomplete = ({ response_metadata }: AIMessage) =>
  [BROKEN_OFF, ...CUT_OFF].includes(String(response_metadata.finish_reason))

/** Returns the agent's answers to the current question. */
const currentAnswers = (messages: BaseMessage[]) =>
  messages.slice(messages.findLastIndex(HumanMessage.isInstance) + 1).filter(AIMessage.isInstance)

/**
 * Counts in how many answers to the current question a call of the latest answer has failed since it last worked. The
 * arguments of an incomplete call end somewhere else each time, so only its tool is compared.
 */
function countFailures(messages: BaseMessage[], { name, args }: ToolCall): number {
  const results = new Map(
    messages.filter(ToolMessage.isInstance).map(result => [result.tool_call_id, result]),
  )
  const answers = currentAnswers(messages)
  const isCutOff = isIncomplete(answers.at(-1)!)
  const wanted = JSON.stringify(args)
  let count = 0
  for (const answer of answers) {
    const outcomes = (answer.tool_calls ?? [])
      .filter(call => call.name === name && (isCutOff || JSON.stringify(call.args) === wanted))
      .flatMap(({ id }) => results.get(id ?? '') ?? [])
    if (outcomes.some(result => !isFailure(result))) count = 0
    else if (outcomes.length > 0 && isIncomplete(answer) === isCutOff) count++
  }
  return count
}

/** Keeps a model from repeating a call that always fails until the limit of steps, which is thousands of requests. */
export const createRepeatedFailureMiddleware = () =>
  createMiddleware({
    name: 'RepeatedFailureMiddleware',
    wrapModelCall: (request, handler) => {
      const { messages } = request.state
      const calls = currentAnswers(messages).at(-1)?.tool_calls ?? []
      const hopeless = calls.find(call => countFailures(messages, call) >= MOST_FAILURES)
      if (hopeless)
        throw new AppError(
          'LLM_REPEATS_ITSELF',
          `Agent 连续 ${MOST_FAILURES} 次尝试同一个失败的操作（${hopeless.name}），已停止，以免继续产生费用。请换个说法重试，或更换模型`,
        )
      return handler(request)
    },
    wrapToolCall: async (request, handler) => {
      const result = await handler(request)
      const count = countFailures(request.state.messages, request.toolCall) + 1
      if (!isFailure(result) || count < TOLD_FROM) return result
      const { id, name, tool_call_id, status, text } = result
      const hint = `这个调用已经失败 ${count} 次。不要原样重复：换一种做法；没有别的办法，就告诉用户遇到了什么问题。`
      return new ToolMessage({ id, name, tool_call_id, status, content: `${text}\n\n${hint}` })
    },
  })
