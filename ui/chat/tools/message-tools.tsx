import { useState } from 'react'
import type { ChatMessage } from '../message'
import { OutwardAction } from './outward-action'
import { SubAgentSection } from './subagent-section'
import { TodoCard } from './todo-card'
import { getTodosFromToolCall, isTodoCall } from './todos'
import { ToolCallBlock } from './tool-call-block'
import { extractToolCalls, isOutward, resolveToolCall } from './tool-calls'
import { useToolContext } from './tool-context'

/** What the agent did in one step: tool lines, then to-do cards, then sub-agents. */
export function MessageTools({ message }: { message: ChatMessage }) {
  const { records, results, subagents, latestTodoMessage, runningTurn } = useToolContext()
  const isRunInFlight = runningTurn.has(message)
  const calls = extractToolCalls(message).map(call =>
    resolveToolCall(call, { record: records.get(call.id), result: results.get(call.id), isRunInFlight }),
  )
  const todoCalls = calls.filter(isTodoCall)
  const isLatestTodo = message === latestTodoMessage
  const [openCard, setOpenCard] = useOpenCard(isLatestTodo, todoCalls.length)

  return (
    <div className="flex flex-col gap-1">
      {calls
        .filter(call => !isTodoCall(call) && call.name !== 'task')
        .map(call =>
          isOutward(call) ? (
            <OutwardAction key={call.id} call={call} result={results.get(call.id)} />
          ) : (
            <ToolCallBlock key={call.id} toolCall={call} messageId={message.id} />
          ),
        )}
      {todoCalls.map((call, index) => (
        <TodoCard
          key={call.id}
          todos={getTodosFromToolCall(call, results.get(call.id))}
          isLive={isRunInFlight && isLatestTodo}
          expanded={index === openCard}
          onToggle={expanded => setOpenCard(expanded ? index : null)}
        />
      ))}
      {calls
        .filter(call => call.name === 'task')
        .map(call => (
          <SubAgentSection
            key={call.id}
            call={call}
            entry={subagents.get(call.id)}
            result={results.get(call.id)}
            isRunInFlight={isRunInFlight}
          />
        ))}
    </div>
  )
}

/** The newest to-do card is open. The user's own choice holds until another list arrives. */
function useOpenCard(isLatest: boolean, count: number) {
  const situation = `${isLatest}/${count}`
  const [choice, setChoice] = useState<{ card: number | null; situation: string }>()
  const byDefault = isLatest ? count - 1 : null
  return [
    choice?.situation === situation ? choice.card : byDefault,
    (card: number | null) => setChoice({ card, situation }),
  ] as const
}
