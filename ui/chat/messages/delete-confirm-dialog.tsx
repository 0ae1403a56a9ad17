import { ConfirmDialog } from '../../kit/confirm-dialog'
import { text } from '../../texts'
import { useTrackScreen } from '../../usage/use-track-screen'
import type { ChatMessage } from '../message'

const t = text('workspace')

const kinds = [
  { type: 'human', dot: 'bg-chart-1' },
  { type: 'ai', dot: 'bg-chart-3' },
  { type: 'tool', dot: 'bg-chart-4' },
] as const

/** Asks before messages are deleted, and tells how many of each kind would go. */
export function DeleteConfirmDialog({
  messages,
  onConfirm,
  onCancel,
}: {
  messages: ChatMessage[]
  onConfirm(): void
  onCancel(): void
}) {
  useTrackScreen('delete_message_confirm_dialog', { isModal: true })
  const counts = kinds
    .map(kind => ({ ...kind, count: messages.filter(message => message.type === kind.type).length }))
    .filter(({ count }) => count > 0)
  return (
    <ConfirmDialog
      open
      variant="destructive"
      title={t('humanMessageActions.deleteConfirmTitle')}
      description={t('humanMessageActions.deleteConfirmDesc')}
      confirmLabel={t('humanMessageActions.confirmDelete')}
      cancelLabel={t('humanMessageActions.cancel')}
      onConfirm={onConfirm}
      onCancel={onCancel}
    >
      <div className="mt-3 rounded-control bg-surface px-3 py-2.5 text-body-sm dark:bg-elevated">
        <p className="text-muted-foreground">{t('humanMessageActions.willDelete')}</p>
        <ul>
          {counts.map(({ type, dot, count }) => (
            <li key={type} className="mt-1 flex items-center gap-2">
              <span className={`size-1.5 rounded-full ${dot}`} />
              {t(`humanMessageActions.${type}Count`, { count })}
            </li>
          ))}
        </ul>
      </div>
    </ConfirmDialog>
  )
}
