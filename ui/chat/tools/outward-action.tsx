import { CircleAlert, Clock, Send } from 'lucide-react'
import { parseJson } from '../../../common/parse-json'
import { asText, fieldsOf } from '../../../common/unknown-values'
import { Button } from '../../kit/button'
import { showPublishRecords } from '../../publishing/records/show-publish-records'
import { text } from '../../texts'
import { useWorkspaceStore } from '../../workspace-store'
import { type ChatMessage, extractTextContent } from '../message'
import { StateIcon } from './state-icon'
import { argumentOf, type ResolvedToolCall } from './tool-calls'

const t = text('workspace')

/** A call that acted in the user's name, with the way to what it has left behind. */
export function OutwardAction({ call, result }: { call: ResolvedToolCall; result?: ChatMessage }) {
  const outcome = result ? extractTextContent(result.content) : ''
  const partialSuccess = describePartialSuccess(outcome)
  const { icon, subject, links } =
    call.name === 'publish_article' ? publication(call, outcome) : scheduledTask(call, outcome)
  return (
    <div className="flex min-h-11 max-w-full flex-wrap items-center gap-2 rounded-card border border-border bg-surface px-3 py-1.5 text-body-sm [&_svg]:size-4 [&_svg]:shrink-0">
      {icon}
      <span className="font-semibold">{t(`tool.${call.name}`, call.name)}</span>
      <span title={subject} className="min-w-0 flex-1 truncate text-secondary-foreground">
        {subject}
      </span>
      {links.map(({ label, open }, index) => (
        <Button key={index} variant="link" size="xs" onClick={open}>
          {label}
        </Button>
      ))}
      {partialSuccess ? (
        <span title="部分平台发布失败" className="ml-auto flex items-center gap-1 text-warning">
          {partialSuccess}
          <CircleAlert />
        </span>
      ) : (
        <StateIcon state={call.state} label={t(`toolStatus.${call.state}`)} />
      )}
    </div>
  )
}

function publication(call: ResolvedToolCall, outcome: string) {
  const records = [...outcome.matchAll(/（发布记录 ([\w-]+)）/g)]
  return {
    icon: <Send />,
    subject: asText(argumentOf(call, 'filePath')).split('/').pop() ?? '',
    links: records.map(([, id]) => ({ label: t('tool.showRecord'), open: () => showPublishRecords(id, id) })),
  }
}

/** Returns undefined if all platforms have taken the article, or none has. */
function describePartialSuccess(outcome: string) {
  const [, successes, platforms] = /合计：([1-9]\d*)\/(\d+) 个平台发布成功。$/.exec(outcome) ?? []
  return successes === platforms ? undefined : `${successes}/${platforms} 个平台成功`
}

function scheduledTask(call: ResolvedToolCall, outcome: string) {
  const { id, name } = fieldsOf(fieldsOf(parseJson(outcome)).task)
  return {
    icon: <Clock />,
    subject: asText(name) || asText(argumentOf(call, 'task_name')) || asText(argumentOf(call, 'description')),
    links: id ? [{ label: t('tool.showTask'), open: () => showTask(asText(id)) }] : [],
  }
}

function showTask(id: string) {
  const workspace = useWorkspaceStore.getState()
  workspace.setHighlightedTaskId(id)
  workspace.setActiveTab('cron')
  workspace.setIsRightPanelOpen(true)
}
