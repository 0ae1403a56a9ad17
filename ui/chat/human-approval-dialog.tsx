import { Check, Code, FileText, ShieldAlert, Terminal, X } from 'lucide-react'
import { useState } from 'react'
import { asList, asText, isRecord } from '../../common/unknown-values'
import { Button } from '../kit/button'
import { text } from '../texts'
import type { Interrupt } from './stream/thread-state'
import type { ThreadStream } from './stream/thread-stream'

const t = text('workspace')

const tools = new Map([
  ['execute', { label: '执行命令', Icon: Terminal }],
  ['write_file', { label: '写入文件', Icon: FileText }],
  ['edit_file', { label: '编辑文件', Icon: FileText }],
])

const decisionMessages = { approve: '批准执行', reject: '用户拒绝执行' }

/** Asks the user to approve or reject the tool calls at which a run has stopped. */
export function HumanApprovalDialog({
  interrupt: { id, value, namespace },
  stream,
}: {
  interrupt: Interrupt
  stream: Pick<ThreadStream, 'respond'>
}) {
  const [isAnswered, setIsAnswered] = useState(false)
  if (!id || isAnswered) return null
  const requests = asList(isRecord(value) && (value.actionRequests ?? value.actions)).filter(isRecord)

  function decide(type: keyof typeof decisionMessages) {
    setIsAnswered(true)
    const decisions = Array.from({ length: requests.length || 1 }, () => ({
      type,
      message: decisionMessages[type],
    }))
    stream.respond({ decisions }, { interruptId: id, namespace }).catch(error => {
      console.error('The decision did not reach the agent:', error)
      setIsAnswered(false)
    })
  }

  return (
    <div
      role="alert"
      aria-live="polite"
      className="flex flex-col gap-3 rounded-card border border-border p-3"
    >
      <h3 className="flex items-center gap-2 font-semibold">
        <ShieldAlert className="size-4 text-warning" />
        {t('approvalRequired')}
      </h3>
      {requests.map(({ name, args }, index) => (
        <ActionRequest key={index} name={asText(name)} args={args} />
      ))}
      <div className="flex flex-wrap gap-2">
        <Button size="sm" onClick={() => decide('approve')}>
          <Check />
          {t('approve')}
        </Button>
        <Button size="sm" variant="outline" onClick={() => decide('reject')}>
          <X />
          {t('reject')}
        </Button>
      </div>
    </div>
  )
}

function ActionRequest({ name, args }: { name: string; args: unknown }) {
  const { label, Icon } = tools.get(name) ?? { label: name, Icon: Code }
  const command = name === 'execute' && isRecord(args) ? args.command : undefined
  return (
    <div>
      <p className="flex items-center gap-2 text-body-sm text-secondary-foreground">
        <Icon className="size-3.5 shrink-0" />
        {label}
      </p>
      <pre className="mt-1.5 max-h-50 overflow-y-auto rounded-control bg-surface px-3 py-2 text-caption break-all whitespace-pre-wrap">
        {typeof command === 'string' ? command : JSON.stringify(args, null, 2)}
      </pre>
    </div>
  )
}
