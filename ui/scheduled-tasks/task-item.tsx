import { Calendar, Clock, MessageSquare, Pencil, RefreshCw, Trash2, Zap } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { formKey, useInterruptedForm } from '../kept-edits'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { IconButton } from '../kit/icon-button'
import { Switch } from '../kit/switch'
import { text } from '../texts'
import { useWorkspaceStore } from '../workspace-store'
import { fieldsOf, formatCronToReadable, isStep } from './cron-expression'
import type { CronTask } from './cron-tasks-api'
import { TaskDetailModal } from './task-detail-modal'
import type { TaskChanges } from './use-cron-tasks'

const t = text('workspace')

export function TaskItem({
  task,
  onUpdate,
  onDelete,
}: {
  task: CronTask
  onUpdate(changes: TaskChanges): Promise<boolean>
  onDelete(): void
}) {
  const [isEditing, setIsEditing] = useState(false)
  useInterruptedForm(
    [task],
    ({ brand_id, id }) => formKey(brand_id, 'task', id),
    () => setIsEditing(true),
  )
  const isActive = task.status === 'active'
  const isHighlighted = useWorkspaceStore(store => store.highlightedTaskId === task.id)
  const row = useRef<HTMLLIElement>(null)
  useEffect(() => {
    if (isHighlighted) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isHighlighted])
  const typeName = t(`cron.taskTypes.${task.task_type}`, task.task_type)
  return (
    <li
      ref={row}
      data-highlighted={isHighlighted || undefined}
      className={cn(
        'flex min-h-14 items-center gap-2 border-b border-border py-1.5',
        !isActive && 'text-muted-foreground',
        isHighlighted && 'inset-ring-2 inset-ring-primary',
      )}
    >
      <span role="img" aria-label={typeName} title={typeName}>
        <MessageSquare className={cn('size-4', isActive && 'text-primary')} />
      </span>
      <span title={task.name} className={cn('min-w-0 flex-1 truncate', isActive && 'font-semibold')}>
        {task.name}
      </span>
      <TaskScheduleCell expression={task.cron_expression} onOpenDetail={() => setIsEditing(true)} />
      <Switch
        className="mx-1"
        aria-label={t(isActive ? 'cron.pauseTask' : 'cron.activateTask')}
        checked={isActive}
        onCheckedChange={() => onUpdate({ status: isActive ? 'paused' : 'active' })}
      />
      <div className="-mr-2 flex">
        <IconButton label={t('cron.detail.editTask')} onClick={() => setIsEditing(true)}>
          <Pencil />
        </IconButton>
        <IconButton
          label={t(task.is_default ? 'cron.builtinTaskCannotDelete' : 'cron.deleteTask')}
          disabled={task.is_default}
          className="hover:text-destructive"
          onClick={onDelete}
        >
          <Trash2 />
        </IconButton>
      </div>
      {isEditing && <TaskDetailModal task={task} onSave={onUpdate} onClose={() => setIsEditing(false)} />}
    </li>
  )
}

function scheduleIcon(expression: string) {
  const fields = fieldsOf(expression)
  if (fields.length !== 5) return Clock
  const [minute, hour, day, , weekday] = fields
  if (day !== '*' || weekday !== '*') return Calendar
  if (minute === '*' || isStep(minute)) return Zap
  return isStep(hour) ? RefreshCw : Clock
}

/** The readable form ignores the month, so it would call a yearly task monthly. */
const describeSchedule = (expression: string) =>
  fieldsOf(expression)[3] === '*' ? formatCronToReadable(expression) : expression

function TaskScheduleCell({ expression, onOpenDetail }: { expression: string; onOpenDetail(): void }) {
  const [Icon, readable] = useMemo(
    () => [scheduleIcon(expression), describeSchedule(expression)] as const,
    [expression],
  )
  return (
    <Button
      variant="secondary"
      size="xs"
      // The time comes last, so a long text takes more lines instead of being cut off.
      className="h-auto max-w-[40%] py-0.5 text-left font-normal wrap-anywhere break-keep whitespace-normal text-secondary-foreground"
      onClick={onOpenDetail}
    >
      <Icon />
      {readable}
    </Button>
  )
}
