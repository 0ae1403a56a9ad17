import { RefreshCw, ThumbsDown, ThumbsUp } from 'lucide-react'
import { toast } from 'sonner'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useChatActions } from '../chat-context'
import { threadProperties } from '../chat-usage'
import { type ChatMessage, extractTextContent, isReplaceable } from '../message'
import { getShownText, separateAnswers } from './answers'
import { type Feedback, useMessageFeedback } from './message-feedback'
import { ActionButton, CopyButton } from './row-footer'

const t = text('workspace')

const ratings = [
  ['like', ThumbsUp],
  ['dislike', ThumbsDown],
] as const

/** The bar under an answer: rate it, copy it or ask again, which would end a run in flight. */
export function MessageActions({ message, isSending }: { message: ChatMessage; isSending: boolean }) {
  const { activeChatId, getMessages, onSend, onScrollToBottom } = useChatActions()
  const [feedback, setFeedback] = useMessageFeedback(message.id)

  function rate(rating: Feedback) {
    const track = (action: string) =>
      tracker.track('message_feedback', {
        chat_id: activeChatId,
        message_id: message.id ?? '',
        human_message_id: findPreviousHumanMessage(message, getMessages())?.id ?? '',
        action,
      })
    if (feedback) track(`cancel_${feedback}`)
    if (feedback !== rating) track(rating)
    setFeedback(feedback === rating ? null : rating)
  }

  function regenerate() {
    const messages = getMessages()
    const question = findPreviousHumanMessage(message, messages)
    if (!question) return void toast.error(t('messageActions.retryFailed'))
    tracker.track('workspace_chat_retry_click', { ...threadProperties(activeChatId), reason: 'manual' })
    // A complete answer stays, and the question is asked again below it.
    onSend(extractTextContent(question.content), isReplaceable(question, messages) ? question.id : undefined)
    onScrollToBottom()
  }

  return (
    <div className="-ml-1.5 flex">
      {ratings.map(([rating, Icon]) => (
        <ActionButton
          key={rating}
          label={t(`messageActions.${rating}`)}
          aria-pressed={feedback === rating}
          onClick={() => rate(rating)}
        >
          <Icon className={feedback === rating ? 'fill-primary/20 text-primary' : undefined} />
        </ActionButton>
      ))}
      <CopyButton
        message={message}
        getText={() => getShownText(message, separateAnswers(getMessages(), isSending))}
      />
      <ActionButton label={t('messageActions.retry')} disabled={isSending} onClick={regenerate}>
        <RefreshCw />
      </ActionButton>
    </div>
  )
}

function findPreviousHumanMessage({ id }: ChatMessage, messages: ChatMessage[]) {
  const position = messages.findIndex(message => message.id === id)
  return messages.findLast((message, index) => index < position && message.type === 'human')
}
