import { FolderOpen, Globe, Search, Wrench } from 'lucide-react'
import { text } from '../../texts'
import { useChatActions } from '../chat-context'
import { escapePath, isUnderKnowledge } from '../files/file-paths'
import { navigateToFileReference } from '../files/file-references'
import { stepButtonStyles, stepStyles } from './collapsible-section'
import { StateIcon } from './state-icon'
import { extractSkillName, getFilePath, type ResolvedToolCall } from './tool-calls'

const t = text('workspace')

const FS_TOOL_NAMES = new Set([
  ...['ls', 'read_file', 'write_file', 'edit_file', 'view_file', 'write_to_file', 'glob', 'grep'],
  ...['replace_file_content', 'multi_replace_file_content'],
  ...['Read', 'Write', 'LS', 'Glob', 'Grep', 'SearchReplace'],
])

/** The first match counts. */
const iconsByName = [
  [/^search$|grep/i, Search],
  [/^browser_/i, Globe],
  [/ls|glob|read|view|write|edit|replace/i, FolderOpen],
] as const

/** One tool call. When it worked on a knowledge file, a click opens that file. */
export function ToolCallBlock({ toolCall, messageId }: { toolCall: ResolvedToolCall; messageId?: string }) {
  const { activeChatId } = useChatActions()
  const { name, state } = toolCall
  const Icon = iconsByName.find(([pattern]) => pattern.test(name))?.[1] ?? Wrench
  const path = getFilePath(toolCall)
  const skill = path && extractSkillName(path)
  const filePath = FS_TOOL_NAMES.has(name) && !skill ? path : undefined

  const content = (
    <>
      <Icon className="text-muted-foreground" />
      <span className="truncate">
        {skill ? `${t('skill.loadSkill')}：${skill}` : t(`tool.${name}`, name)}
      </span>
      {filePath && (
        <span
          title={filePath}
          className="max-w-50 flex-1 truncate text-muted-foreground underline-offset-3 [text-autospace:no-autospace] group-hover/file:text-primary group-hover/file:underline"
        >
          {filePath.split('/').pop() || filePath}
        </span>
      )}
      <StateIcon state={state} label={t(`toolStatus.${state}`)} />
    </>
  )
  if (!filePath || state === 'running' || state === 'stopped' || !isUnderKnowledge(filePath))
    return <div className={`${stepStyles} text-secondary-foreground`}>{content}</div>

  const open = () =>
    navigateToFileReference(escapePath(filePath), {
      event: 'workspace_chat_tool_click',
      threadId: activeChatId,
      messageId,
      extra: { tool_name: name, file_path: filePath },
    })
  return (
    <button
      type="button"
      aria-label={t('viewFile')}
      className={`${stepButtonStyles} group/file text-secondary-foreground`}
      onClick={open}
    >
      {content}
    </button>
  )
}
