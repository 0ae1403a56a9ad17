import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { Button } from '../../kit/button'
import { useGrowingCount } from '../../kit/use-growing-count'
import type { ChatMessage } from '../message'
import { ToolContextProvider, type ToolSources } from '../tools/tool-context'
import { AgentLoading } from './agent-loading'
import { AggregatedActivity } from './aggregated-activity'
import { AssistantMessage } from './assistant-message'
import { findTurnEnds, type GroupedItem, groupMessagesIntoActivities } from './grouping'
import { HumanMessage } from './human-message'

/** A conversation opens with this many rows. Earlier ones are added as the user scrolls up to them. */
const PAGE_SIZE = 20
/** About as many rows as fill the view. The rest of the first page follows in the background. */
const FIRST_SCREEN = 10

export function MessageList({
  scroller,
  ...sources
}: ToolSources & { scroller: RefObject<HTMLElement | null> }) {
  const { messages, toolCalls, isSending } = sources
  const items = useMemo(
    () => groupMessagesIntoActivities(messages, { isStreaming: isSending }),
    [messages, isSending],
  )
  const turnEnds = useMemo(() => findTurnEnds(messages, isSending), [messages, isSending])
  const lastAnswer = messages.findLast(message => message.type === 'ai')
  const isStreaming = (message: ChatMessage) => isSending && message === messages.at(-1)
  // An answer that streams in, a group of steps and a running tool show by themselves that the agent is at work.
  const isThinking =
    isSending &&
    messages.at(-1)?.type !== 'ai' &&
    items.at(-1)?.type === 'single' &&
    !toolCalls.some(call => call.status === 'running')

  const lastPageStart = Math.max(0, items.length - PAGE_SIZE)
  const [firstShown, setFirstShown] = useState(lastPageStart)
  const [openingRows] = useState(items.length - lastPageStart)
  const waitingRows = openingRows - useGrowingCount(openingRows, { first: FIRST_SCREEN, step: PAGE_SIZE })
  const start = Math.min(firstShown, lastPageStart) + waitingRows
  const showEarlier = useCallback(() => {
    const view = scroller.current!
    const distanceFromEnd = view.scrollHeight - view.scrollTop
    flushSync(() => setFirstShown(Math.max(0, start - PAGE_SIZE)))
    view.scrollTop = view.scrollHeight - distanceFromEnd
  }, [scroller, start])

  function renderItem(item: GroupedItem, index: number) {
    if (item.type === 'activity') {
      const lastStep = item.messages.at(-1)!
      return (
        <AggregatedActivity
          key={`activity-${item.firstId}`}
          group={item}
          isLoading={isSending && item === items.at(-1)}
          isStreaming={isStreaming(lastStep)}
        />
      )
    }
    const { message } = item
    const key = message.id ?? `message-${start + index}`
    if (message.type === 'human')
      return <HumanMessage key={key} message={message} isLoading={isStreaming(message)} />
    return (
      <AssistantMessage
        key={key}
        message={message}
        isLoading={isStreaming(message)}
        showsActions={turnEnds.has(message)}
        isLastAnswer={message === lastAnswer}
        isSending={isSending}
      />
    )
  }

  return (
    <ToolContextProvider {...sources}>
      {start > 0 && waitingRows === 0 && <EarlierMessages scroller={scroller} onShow={showEarlier} />}
      {items.slice(start).map(renderItem)}
      {isThinking && <AgentLoading />}
    </ToolContextProvider>
  )
}

/** Asks for the earlier rows shortly before it scrolls into view. */
function EarlierMessages({ scroller, onShow }: { scroller: RefObject<HTMLElement | null>; onShow(): void }) {
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    const observer = new IntersectionObserver(entries => entries.at(-1)!.isIntersecting && onShow(), {
      root: scroller.current,
      rootMargin: '400px 0px 0px',
    })
    observer.observe(button.current!)
    return () => observer.disconnect()
  }, [scroller, onShow])
  return (
    <Button ref={button} variant="ghost" size="xs" className="self-center" onClick={onShow}>
      查看更早的消息
    </Button>
  )
}
