import { Bot, Brain } from 'lucide-react'
import { useState } from 'react'
import { cn } from '../../kit/cn'
import { MiddleDot } from '../../kit/middle-dot'
import { text } from '../../texts'
import type { ChatMessage } from '../message'
import { ChatMarkdown } from '../messages/chat-markdown'
import type { SubagentEntry } from '../stream/thread-state'
import { CollapsibleSection } from './collapsible-section'
import { StateIcon } from './state-icon'
import {
  buildSubagentSection,
  displayableOutput,
  GENERAL_PURPOSE,
  parseContentBlocks,
  type SubagentSection,
} from './subagents'
import type { ToolCall } from './tool-calls'

const t = text('workspace')

const statusIcons = {
  running: { state: 'running', label: '执行中' },
  complete: { state: 'completed', label: '已完成' },
  error: { state: 'error', label: '出错' },
  stopped: { state: 'stopped', label: '已停止' },
} as const

/** The sub-agent that a "task" call started, with its output folded away. */
export function SubAgentSection({
  call,
  ...known
}: {
  call: ToolCall
  entry?: SubagentEntry
  result?: ChatMessage
  isRunInFlight: boolean
}) {
  const liveOutput = displayableOutput(known.entry?.output)
  const [cachedOutput, setCachedOutput] = useState(liveOutput)
  if (liveOutput !== undefined && liveOutput !== cachedOutput) setCachedOutput(liveOutput)

  const section = buildSubagentSection(call, { ...known, cachedOutput })
  if (!section) return null
  const { name, taskInput, status } = section
  return (
    <CollapsibleSection
      icon={<Bot />}
      title={
        <>
          {t('subAgent')}
          {name !== GENERAL_PURPOSE && ` ${t(`subagent.${name}`, name)}`}
          {taskInput && <MiddleDot />}
          {taskInput}
        </>
      }
      trailing={<StateIcon {...statusIcons[status]} />}
    >
      <SubAgentBlock {...section} />
    </CollapsibleSection>
  )
}

function SubAgentBlock({ output, status, error }: SubagentSection) {
  const blocks = parseContentBlocks(output).filter(({ type, text, reasoning }) =>
    type === 'reasoning' ? reasoning : type === 'text' && !['', '[object Object]'].includes(text.trim()),
  )
  return (
    <div className="flex flex-col gap-1 text-body-sm">
      {blocks.map((block, index) =>
        block.type === 'reasoning' ? (
          <CollapsibleSection
            key={index}
            icon={<Brain />}
            title={t('thinking')}
            defaultExpanded={status === 'running'}
          >
            <p className="whitespace-pre-wrap text-muted-foreground wrap-anywhere">{block.reasoning}</p>
          </CollapsibleSection>
        ) : (
          <ChatMarkdown key={index} text={block.text} />
        ),
      )}
      {error && (
        <p
          className={cn('text-destructive wrap-anywhere', blocks.length > 0 && 'border-t border-border pt-1')}
        >
          {error}
        </p>
      )}
    </div>
  )
}
