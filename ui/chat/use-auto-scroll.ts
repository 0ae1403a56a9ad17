import { useCallback, useEffect, useLayoutEffect, useRef, type WheelEvent } from 'react'
import type { ChatMessage } from './message'

const NEAR_BOTTOM_PX = 100

/** Keeps the end of the conversation in view, unless the user has scrolled up to read. */
export function useAutoScroll({
  activeChatId,
  messages,
  isSending,
  notice,
}: {
  activeChatId?: string | null
  messages: ChatMessage[]
  isSending: boolean
  /** What shows below the messages: an error or a request for approval. */
  notice: unknown
}) {
  const scroller = useRef<HTMLDivElement>(null)
  const isFollowing = useRef(true)
  const hasClicked = useRef(false)
  const lastOffset = useRef(0)
  const seen = useRef({ activeChatId, count: 0 })

  const setFollowing = useCallback((follows: boolean) => {
    isFollowing.current = follows
    // Scroll anchoring moves the view up when text above it gets shorter, which would look like the user's doing.
    scroller.current!.style.overflowAnchor = follows ? 'none' : 'auto'
  }, [])

  const scrollToBottom = useCallback(() => {
    const view = scroller.current!
    setFollowing(true)
    view.scrollTop = view.scrollHeight
    lastOffset.current = view.scrollTop
  }, [setFollowing])

  const onScroll = useCallback(() => {
    const { scrollTop, scrollHeight, clientHeight } = scroller.current!
    const isNearBottom = scrollHeight - scrollTop - clientHeight < NEAR_BOTTOM_PX
    if (scrollTop < lastOffset.current && !isNearBottom) setFollowing(false)
    else if (scrollTop > lastOffset.current && isNearBottom) setFollowing(true)
    lastOffset.current = scrollTop
  }, [setFollowing])

  // A wheel moves the view in small steps, which a streaming answer would undo before they add up.
  function onWheel({ deltaY, target, currentTarget }: WheelEvent) {
    const scrollsInnerArea = (target as Element).closest('.overflow-y-auto') !== currentTarget
    if (deltaY < 0 && currentTarget.scrollTop > 0 && !scrollsInnerArea) setFollowing(false)
  }

  useLayoutEffect(() => {
    // The event of the user's last scroll may not have arrived yet.
    onScroll()
    const hasGrown = messages.length > seen.current.count
    const isNewTurn = hasGrown && (messages.at(-1)!.type === 'human' || !isSending)
    const isOpening = activeChatId !== seen.current.activeChatId || seen.current.count === 0
    if (isOpening) hasClicked.current = false
    seen.current = { activeChatId, count: messages.length }
    if (messages.length > 0 && (isOpening || isNewTurn || isFollowing.current)) scrollToBottom()
  }, [activeChatId, messages, isSending, onScroll, scrollToBottom])

  useLayoutEffect(() => {
    if (notice && isFollowing.current) scrollToBottom()
  }, [notice, scrollToBottom])

  // The view shrinks when the composer grows or the pane narrows, and the content grows while a conversation
  // is rendered in steps. Content that grows after a click is a row that the user has unfolded to read.
  useEffect(() => {
    const view = scroller.current!
    const observer = new ResizeObserver(entries => {
      const mayBeUnfolding = hasClicked.current && entries.every(({ target }) => target !== view)
      if (isFollowing.current && seen.current.count > 0 && !mayBeUnfolding) scrollToBottom()
    })
    observer.observe(view)
    observer.observe(view.firstElementChild!)
    return () => observer.disconnect()
  }, [scrollToBottom])

  const onClickCapture = () => {
    hasClicked.current = true
  }
  return { scroller, scrollToBottom, scrollHandlers: { onScroll, onWheel, onClickCapture } }
}
