import { Shield } from 'lucide-react'
import { type ReactNode, useId, useState } from 'react'
import { LIMITS } from '../../common/limits'
import { formKey, RestoredNotice, useKeptEdits } from '../kept-edits'
import { Badge } from '../kit/badge'
import { Button } from '../kit/button'
import { Dialog, DialogClose, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../kit/dialog'
import { Field, Input, Textarea } from '../kit/field'
import { formatCreatedAt } from '../kit/format'
import { Switch } from '../kit/switch'
import { text } from '../texts'
import { useTrackScreen } from '../usage/use-track-screen'
import type { CronTask } from './cron-tasks-api'
import { isWithin, NumberChoice } from './number-choice'
import { ScheduleConfig } from './schedule-config'
import type { TaskChanges } from './use-cron-tasks'

const t = text('workspace')

const TIMEOUT_PRESETS = [5, 10, 15, 30, 60]
const MAX_TIMEOUT_MINUTES = 720

const formOf = (task: CronTask) => ({
  name: task.name,
  description: task.description ?? '',
  prompt: task.prompt ?? '',
  timeout_minutes: task.timeout_minutes as number | '',
  cron_expression: task.cron_expression,
  status: task.status,
})
type Form = ReturnType<typeof formOf>

/** Only edited fields are sent, so a change that the agent made to another field meanwhile is kept. */
function changesOf(edits: Partial<Form>, task: CronTask): TaskChanges {
  const stored = formOf(task)
  return Object.fromEntries(
    Object.entries({ ...edits, name: edits.name?.trim() }).filter(
      ([field, value]) => value !== undefined && value !== stored[field as keyof Form],
    ),
  )
}

export function TaskDetailModal({
  task,
  onSave,
  onClose,
}: {
  task: CronTask
  /** Resolves to whether the changes were stored. */
  onSave(changes: TaskChanges): Promise<boolean>
  onClose(): void
}) {
  useTrackScreen('cron_task_detail_modal', { isModal: true })
  const statusId = useId()
  const [opened] = useState(() => formOf(task))
  const {
    values: form,
    edits,
    edit,
    endEdits,
    ...kept
  } = useKeptEdits(formKey(task.brand_id, 'task', task.id), opened)
  const [isScheduleValid, setIsScheduleValid] = useState(true)
  const [isSaving, setIsSaving] = useState(false)
  const hasPrompt = form.prompt.trim() !== ''
  const isTimeoutValid = isWithin(form.timeout_minutes, MAX_TIMEOUT_MINUTES)

  async function save() {
    const changes = changesOf(edits, task)
    setIsSaving(true)
    if (Object.keys(changes).length === 0 || (await onSave(changes))) close()
    else setIsSaving(false)
  }

  function close() {
    endEdits()
    onClose()
  }

  return (
    <Dialog open onClose={close} isFilledIn={Object.keys(edits).length > 0}>
      <DialogHeader className="flex items-center gap-2 pr-14 pb-3">
        <DialogTitle title={task.name} className="truncate pr-0">
          {task.name}
        </DialogTitle>
        {task.is_default && (
          <Badge>
            <Shield />
            {t('cron.detail.builtinBadge')}
          </Badge>
        )}
        <DialogClose />
      </DialogHeader>
      <DialogContent className="flex flex-col gap-6 pt-1">
        <RestoredNotice {...kept} />
        <Section title={t('cron.detail.basicSection')}>
          <Field label={t('cron.taskName')}>
            <Input
              maxLength={LIMITS.MAX_TASK_NAME_LENGTH}
              value={form.name}
              onChange={event => edit({ name: event.target.value })}
            />
          </Field>
          <Field label={t('cron.detail.description')}>
            <Textarea
              rows={2}
              className="min-h-0"
              maxLength={LIMITS.MAX_TASK_DESCRIPTION_LENGTH}
              placeholder={t('cron.detail.descriptionPlaceholder')}
              value={form.description}
              onChange={event => edit({ description: event.target.value })}
            />
          </Field>
          <Field label={t('cron.detail.promptLabel')} error={!hasPrompt && t('cron.detail.promptInvalid')}>
            <Textarea
              rows={6}
              className="resize-y"
              placeholder={t('cron.detail.promptPlaceholder')}
              value={form.prompt}
              onChange={event => edit({ prompt: event.target.value })}
            />
          </Field>
        </Section>
        <Section title={t('cron.detail.scheduleSection')}>
          <ScheduleConfig
            value={form.cron_expression}
            onChange={cron_expression => edit({ cron_expression })}
            onValidityChange={setIsScheduleValid}
          />
        </Section>
        <Section title={t('cron.detail.metaSection')}>
          <NumberChoice
            label={t('cron.detail.timeoutLabel')}
            presets={TIMEOUT_PRESETS}
            max={MAX_TIMEOUT_MINUTES}
            unit={t('cron.schedule.minutes')}
            error={t('cron.detail.timeoutInvalid')}
            value={form.timeout_minutes}
            onChange={timeout_minutes => edit({ timeout_minutes })}
          />
          <div className="flex items-center gap-3">
            <label htmlFor={statusId} className="text-body-sm font-semibold">
              {t('cron.detail.statusLabel')}
            </label>
            <Switch
              id={statusId}
              checked={form.status === 'active'}
              onCheckedChange={isActive => edit({ status: isActive ? 'active' : 'paused' })}
            />
          </div>
          <dl className="grid grid-cols-[auto_1fr] gap-x-3 text-caption text-muted-foreground">
            <dt>{t('cron.detail.lastRunAt')}</dt>
            <dd>{task.last_run_at ? formatCreatedAt(task.last_run_at) : t('cron.detail.neverRun')}</dd>
            <dt>{t('cron.detail.createdAt')}</dt>
            <dd>{formatCreatedAt(task.created_at)}</dd>
          </dl>
        </Section>
      </DialogContent>
      <DialogFooter>
        <Button variant="outline" onClick={close}>
          {t('cron.detail.cancel')}
        </Button>
        <Button busy={isSaving} disabled={!hasPrompt || !isTimeoutValid || !isScheduleValid} onClick={save}>
          {t('cron.detail.save')}
        </Button>
      </DialogFooter>
    </Dialog>
  )
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-3">
    <h3 className="border-b border-border pb-1.5 text-caption text-muted-foreground">{title}</h3>
    {children}
  </section>
)
