import { Brain } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useChatActions } from '../chat-context'
import { messageProperties } from '../chat-usage'
import { CollapsibleSection } from '../tools/collapsible-section'
import { ChatMarkdown } from './chat-markdown'

const t = text('workspace')

/** The model's thinking. It is open and follows the text while that is written, and closes when it is done. */
export function ThinkingBlock({
  text,
  done,
  messageId,
}: {
  text: string
  done: boolean
  messageId?: string
}) {
  const { activeChatId } = useChatActions()
  const [choice, setChoice] = useState<{ expanded: boolean; whileDone: boolean }>()
  const expanded = choice?.whileDone === done ? choice.expanded : !done

  const body = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (text && expanded && !done) body.current!.scrollTop = body.current!.scrollHeight
  }, [text, expanded, done])

  function toggle(expanded: boolean) {
    setChoice({ expanded, whileDone: done })
    tracker.track('workspace_chat_thinking_toggle', {
      ...messageProperties(activeChatId, messageId),
      expanded,
    })
  }
  return (
    <CollapsibleSection title={t('thinking')} icon={<Brain />} expanded={expanded} onToggle={toggle}>
      <div ref={body} className="max-h-40 overflow-y-auto">
        <ChatMarkdown text={text} className="text-body-sm text-muted-foreground" />
      </div>
    </CollapsibleSection>
  )
}
