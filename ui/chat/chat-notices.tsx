import { CircleAlert, Clock, RotateCw, X } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../kit/button'
import { IconButton } from '../kit/icon-button'
import { EmptyState, ErrorState, Waiting } from '../kit/placeholders'
import { Spinner } from '../kit/spinner'
import { useCronRunQueuing } from '../scheduled-tasks/use-cron-run-queuing'
import { text } from '../texts'
import { getFriendlyAgentError, getScheduledRunError, isRefusedKeyError } from './agent-errors'
import { TextWithLinks } from './files/link-renderer'
import { EnterKeyButton } from './missing-key-notice'

const t = text('workspace', 'common')

/** Shows while the conversation's scheduled run waits for its turn. */
export function QueuingBar({ threadId }: { threadId?: string | null }) {
  const { queuing, stop } = useCronRunQueuing(threadId)
  if (!queuing) return null
  return (
    <div
      role="status"
      className="flex h-10 shrink-0 items-center gap-2 bg-info-soft px-4 text-body-sm text-info"
    >
      <Spinner className="size-3.5" />
      <span className="truncate">{t('cron.queuingWaitingBrowser')}</span>
      <Button variant="outline" size="xs" className="ml-auto bg-card" onClick={stop}>
        {t('cron.stopTask')}
      </Button>
    </div>
  )
}

/** Fills the conversation of a scheduled run that has not written a message. */
export function ScheduledRunNotice({ threadId, runError }: { threadId?: string | null; runError?: string }) {
  const { queuing, phase } = useCronRunQueuing(threadId)
  if (!phase || phase === 'running') return <Waiting className="flex-1" />
  const message = queuing
    ? { title: '定时任务正在排队', hint: '前面的任务完成后，它会自动开始' }
    : {
        title: '这次定时任务没有执行',
        hint: runError ? getScheduledRunError(runError) : '应用可能在它开始之前就退出了。',
      }
  return <EmptyState icon={<Clock />} className="m-auto" {...message} />
}

export const InitializingNotice = () => (
  <div role="status" className="m-auto flex flex-col items-center text-center">
    <Spinner className="size-5 text-primary" />
    <h3 className="mt-4 text-heading">{t('brandInitializing')}</h3>
    <p className="mt-1 text-body-sm text-muted-foreground">{t('brandInitializingDesc')}</p>
  </div>
)

export const UnreadableNotice = ({ onReload }: { onReload?(): void }) => (
  <div className="m-auto">
    <ErrorState title="暂时无法读取这个对话的消息" hint="请稍后重新加载" onRetry={onReload} />
  </div>
)

/** Shows when the agent does not reply to the window. What the user has written is kept meanwhile. */
export const UnresponsiveNotice = ({ onReload }: { onReload?(): void }) => (
  <div role="status" className="flex flex-wrap items-center gap-2 text-body-sm text-muted-foreground">
    <span>智能体没有回应，您的消息不会丢失</span>
    <RetryButton onClick={onReload} />
  </div>
)

/** Ends a conversation whose last run got no answer, or whose scheduled run did not complete. */
export const NoAnswerNotice = ({
  runError,
  isStopped,
  onRetry,
}: {
  runError?: string
  isStopped: boolean
  /** Absent where the answer's own bar offers it. */
  onRetry?(): void
}) => (
  <div role="status" className="flex flex-wrap items-center gap-2 text-body-sm text-muted-foreground">
    <span>
      {runError
        ? `这次定时任务没有完成：${getScheduledRunError(runError)}`
        : isStopped
          ? '回答已停止'
          : '这次没有得到回答'}
    </span>
    {onRetry && <RetryButton label={isStopped ? t('messageActions.retry') : undefined} onClick={onRetry} />}
  </div>
)

/** Shows that it is at work until its action has finished. */
function RetryButton({ label = t('agent.retry'), onClick }: { label?: string; onClick?(): unknown }) {
  const [isBusy, setIsBusy] = useState(false)
  async function retry() {
    setIsBusy(true)
    await onClick?.()
    setIsBusy(false)
  }
  return (
    <Button variant="outline" size="xs" busy={isBusy} onClick={retry}>
      <RotateCw />
      {label}
    </Button>
  )
}

export const ErrorBar = ({
  error,
  onRetry,
  onDismiss,
}: {
  error: unknown
  onRetry(): void
  onDismiss(): void
}) => (
  <div role="alert" className="mt-1 flex gap-2 rounded-card bg-destructive-soft p-3">
    <CircleAlert className="mt-0.75 hidden size-4 shrink-0 text-destructive @3xs:block" />
    <div className="min-w-0 flex-1">
      <h3 className="font-semibold text-destructive">{t('agent.errorTitle')}</h3>
      <p className="mt-0.5 text-body-sm text-secondary-foreground wrap-anywhere">
        <TextWithLinks text={getFriendlyAgentError(error)} />
      </p>
      <div className="mt-2.5 flex flex-wrap gap-2">
        {isRefusedKeyError(error) && <EnterKeyButton />}
        <Button variant="outline" size="sm" className="bg-card" onClick={onRetry}>
          <RotateCw />
          {t('agent.retry')}
        </Button>
      </div>
    </div>
    <IconButton
      label={t('common:cancel')}
      size="icon-xs"
      className="hover:bg-destructive/10"
      onClick={onDismiss}
    >
      <X className="size-3.5" />
    </IconButton>
  </div>
)
