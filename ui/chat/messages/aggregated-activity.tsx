import { memo, useState } from 'react'
import { Spinner } from '../../kit/spinner'
import { Chevron, stepButtonStyles } from '../tools/collapsible-section'
import { AssistantMessage } from './assistant-message'
import { type ActivityCounts, type ActivityGroup, buildSummary } from './grouping'

interface Props {
  group: ActivityGroup
  /** The run is still adding steps to this group. */
  isLoading: boolean
  /** The group's last message is the one being written. */
  isStreaming: boolean
}

/** Folds the agent's steps into one line with a running summary. */
export const AggregatedActivity = memo(function AggregatedActivity({ group, isLoading, isStreaming }: Props) {
  const [expanded, setExpanded] = useState(false)
  const counts = useLargestCounts(group)
  return (
    <div data-row="activity">
      <button
        type="button"
        aria-expanded={expanded}
        className={`${stepButtonStyles} w-fit text-muted-foreground`}
        onClick={() => setExpanded(!expanded)}
      >
        {isLoading ? <Spinner className="text-primary" /> : <Chevron open={expanded} />}
        <span className="truncate">{buildSummary(counts, isLoading)}</span>
      </button>
      {expanded && (
        <div className="mt-1 mb-2 flex flex-col gap-1 border-border @xs:ml-1.5 @xs:border-l @xs:pl-4">
          {group.messages.map((message, index) => {
            const isLast = index === group.messages.length - 1
            return (
              <AssistantMessage
                key={message.id ?? index}
                message={message}
                isLoading={isLast && isStreaming}
                isStep
              />
            )
          })}
        </div>
      )}
    </div>
  )
}, haveSameContent)

/** A step leaves the group when its answer text begins. The counts must not go down then. */
function useLargestCounts({ thinkingCount, toolCallCount }: ActivityCounts): ActivityCounts {
  const [largest, setLargest] = useState({ thinkingCount, toolCallCount })
  if (thinkingCount > largest.thinkingCount || toolCallCount > largest.toolCallCount)
    setLargest({
      thinkingCount: Math.max(thinkingCount, largest.thinkingCount),
      toolCallCount: Math.max(toolCallCount, largest.toolCallCount),
    })
  return largest
}

/** Groups are built anew for every update of the conversation, but their messages keep their identity. */
function haveSameContent(before: Props, after: Props) {
  return (
    before.isLoading === after.isLoading &&
    before.isStreaming === after.isStreaming &&
    before.group.messages.length === after.group.messages.length &&
    before.group.messages.every((message, index) => message === after.group.messages[index])
  )
}
