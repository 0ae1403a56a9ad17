import { Check, Copy } from 'lucide-react'
import { type ComponentProps, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../kit/cn'
import { IconButton } from '../../kit/icon-button'
import { useCopy } from '../../kit/use-copy'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useChatActions } from '../chat-context'
import { messageProperties } from '../chat-usage'
import { type ChatMessage, extractTextContent } from '../message'
import { formatMessageTime } from '../message-time'

const t = text('workspace')

export const revealOnHover =
  'opacity-0 transition-opacity group-hover/row:opacity-100 has-focus-visible:opacity-100'

/** Returns how long ago the message was written, and a function that brings this text up to date. */
export function useMessageTime({ additional_kwargs }: ChatMessage) {
  const format = () => formatMessageTime(additional_kwargs?.timestamp)
  const [, setLastFormatted] = useState(format)
  return [format(), () => setLastFormatted(format)] as const
}

export const ActionButton = ({ className, ...props }: ComponentProps<typeof IconButton>) => (
  <IconButton side="bottom" className={cn('size-6.5 rounded-chip', className)} {...props} />
)

export function CopyButton({
  message,
  getText = () => extractTextContent(message.content),
}: {
  message: ChatMessage
  getText?(): string
}) {
  const { activeChatId } = useChatActions()
  const { copied, copy } = useCopy()

  async function copyMessage() {
    const content = getText()
    if (!(await copy(content))) return
    toast.success(t(message.type === 'human' ? 'humanMessageActions.copied' : 'messageActions.copied'))
    tracker.track('workspace_chat_message_copy', {
      ...messageProperties(activeChatId, message.id),
      message_type: message.type,
      content_length: content.length,
    })
  }
  return (
    <ActionButton label={t('messageActions.copy')} onClick={copyMessage}>
      {copied ? <Check className="text-success" /> : <Copy />}
    </ActionButton>
  )
}
