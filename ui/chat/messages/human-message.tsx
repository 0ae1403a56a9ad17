import { Trash2 } from 'lucide-react'
import { memo, useState } from 'react'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { parseInlineAttachments } from '../attachments'
import { useChatActions } from '../chat-context'
import { messageProperties } from '../chat-usage'
import { FileChip } from '../files/file-chip'
import { TextWithLinks } from '../files/link-renderer'
import { type ChatMessage, deletionRange, extractTextContent } from '../message'
import { DeleteConfirmDialog } from './delete-confirm-dialog'
import { ActionButton, CopyButton, revealOnHover, useMessageTime } from './row-footer'

const t = text('workspace')

/** A message of the user, with its attachments as chips and its web addresses as links. */
export const HumanMessage = memo(function HumanMessage({
  message,
  isLoading,
}: {
  message: ChatMessage
  /** The agent has not begun to reply to it. */
  isLoading: boolean
}) {
  const { activeChatId } = useChatActions()
  const [time, refreshTime] = useMessageTime(message)
  return (
    <div data-row="human" className="group/row -mb-2 flex flex-col items-end" onPointerEnter={refreshTime}>
      <div className="max-w-[85%] rounded-sheet rounded-br-[4px] bg-elevated px-3.5 py-2 whitespace-pre-wrap wrap-anywhere [unicode-bidi:plaintext]">
        {parseInlineAttachments(extractTextContent(message.content)).map((segment, index) =>
          segment.type === 'attachment' ? (
            <FileChip
              key={index}
              name={segment.name}
              path={segment.path}
              isDirectory={segment.isDirectory}
              threadId={activeChatId}
              messageId={message.id}
              className="mx-1 max-w-[calc(100%-8px)]"
            />
          ) : (
            segment.content.trim() && (
              <TextWithLinks
                key={index}
                text={segment.content}
                messageId={message.id}
                activeChatId={activeChatId}
              />
            )
          ),
        )}
      </div>
      <div
        className={`flex h-6.5 items-center text-caption text-muted-foreground select-none ${revealOnHover}`}
      >
        {!isLoading && (
          <>
            <span className="mr-1.5">{time}</span>
            <CopyButton message={message} />
            <DeleteButton message={message} />
          </>
        )}
      </div>
    </div>
  )
})

function DeleteButton({ message }: { message: ChatMessage }) {
  const { activeChatId, getMessages, onDeleteHumanMessage } = useChatActions()
  const [range, setRange] = useState<ChatMessage[]>()
  const { id } = message
  if (!onDeleteHumanMessage || !id) return null

  const confirm = () => {
    setRange(undefined)
    tracker.track('workspace_chat_message_delete', {
      ...messageProperties(activeChatId, id),
      content_length: extractTextContent(message.content).length,
    })
    onDeleteHumanMessage(id)
  }
  return (
    <>
      <ActionButton
        label={t('humanMessageActions.delete')}
        className="hover:text-destructive"
        onClick={() => setRange(deletionRange(id, getMessages()))}
      >
        <Trash2 />
      </ActionButton>
      {range && (
        <DeleteConfirmDialog messages={range} onConfirm={confirm} onCancel={() => setRange(undefined)} />
      )}
    </>
  )
}
