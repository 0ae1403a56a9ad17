import { Clock, Plus, Sun } from 'lucide-react'
import { Badge } from '../kit/badge'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { ConfirmDialog } from '../kit/confirm-dialog'
import { PanelHeader } from '../kit/panel-header'
import { EmptyState, ErrorState, SkeletonRows } from '../kit/placeholders'
import { useConfirm } from '../kit/use-confirm'
import { usePreventSleepStore } from '../settings/prevent-sleep-store'
import { PreventSleepSwitch } from '../settings/prevent-sleep-switch'
import { text } from '../texts'
import { useTrackScreen } from '../usage/use-track-screen'
import type { CronTask } from './cron-tasks-api'
import { TaskItem } from './task-item'
import { useCronTasks } from './use-cron-tasks'

const t = text('workspace', 'common')

/** The tab of scheduled tasks. It has no form for new tasks, because the agent creates them. */
export function CronPanel({ brandId, onCreateTaskClick }: { brandId: string; onCreateTaskClick(): void }) {
  useTrackScreen('workspace_tab_cron')
  const { tasks, error, reload, updateTask, deleteTask } = useCronTasks(brandId)
  const { confirm, dialogProps } = useConfirm()

  async function askToDelete(task: CronTask) {
    const title = t('confirmDeleteTaskTitle')
    const description = t('confirmDeleteTask', { name: task.name })
    if (await confirm({ title, description, variant: 'destructive' })) await deleteTask(task)
  }

  return (
    <div className="flex h-full flex-col">
      <PanelHeader
        icon={<Clock />}
        title={t('cron.title')}
        actions={
          <Button variant="outline" size="sm" onClick={onCreateTaskClick}>
            <Plus />
            {t('cron.newTask')}
          </Button>
        }
      />
      <div className="min-h-0 flex-1 overflow-y-auto px-(--page-inset,--spacing(4)) py-4">
        <GuardCard />
        {!tasks && !error && <SkeletonRows className="mt-5" />}
        {!tasks && error && (
          <ErrorState className="mt-16" title="定时任务加载失败" hint={error.message} onRetry={reload} />
        )}
        {tasks?.length === 0 && (
          <EmptyState
            className="mt-16"
            icon={<Clock />}
            title={t('cron.emptyTitle')}
            hint={t('cron.emptyHint')}
            action={
              <Button size="sm" onClick={onCreateTaskClick}>
                <Plus />
                {t('cron.createFirstTask')}
              </Button>
            }
          />
        )}
        <ul className="mt-2">
          {tasks?.map(task => (
            <TaskItem
              key={task.id}
              task={task}
              onUpdate={changes => updateTask(task, changes)}
              onDelete={() => askToDelete(task)}
            />
          ))}
        </ul>
      </div>
      <ConfirmDialog {...dialogProps} />
    </div>
  )
}

function GuardCard() {
  const enabled = usePreventSleepStore(store => store.enabled)
  return (
    <div
      className={cn(
        'flex items-center gap-3 rounded-card border px-4 py-3 transition-colors',
        enabled ? 'border-primary/30 bg-primary-soft' : 'border-border bg-surface',
      )}
    >
      <Sun
        aria-hidden
        className={cn('size-5 shrink-0', enabled ? 'text-primary' : 'text-muted-foreground')}
      />
      <div className="min-w-0 flex-1">
        <p className="flex items-center gap-2 font-semibold">
          {t('cron.guardTitle')}
          {enabled && (
            <Badge tone="success" className="font-normal">
              <span className="size-1.5 animate-pulse rounded-full bg-current" />
              {t('cron.guardActive')}
            </Badge>
          )}
        </p>
        <p className="text-caption text-secondary-foreground">{t('cron.guardDesc')}</p>
      </div>
      <PreventSleepSwitch source="cron_panel" />
    </div>
  )
}
