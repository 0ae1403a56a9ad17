import { Button } from '../../kit/button'
import { DialogFooter } from '../../kit/dialog'
import { text } from '../../texts'
import type { BatchMode } from './use-batch-mode'

const t = text('workspace')

export function BatchFooter({
  batch,
  isPublishing,
  onPublish,
}: {
  batch: BatchMode
  isPublishing: boolean
  onPublish(): void
}) {
  if (!batch.isOn)
    return (
      <DialogFooter>
        <Button variant="outline" disabled={isPublishing || !batch.hasEligible} onClick={batch.start}>
          {t('knowledge.editor.publishBatch')}
        </Button>
      </DialogFooter>
    )

  const count = batch.selected.length
  const label = count ? t('knowledge.editor.publishToN', { count }) : t('knowledge.editor.publishNone')
  return (
    <DialogFooter>
      {batch.hasEligible && (
        <SelectAllToggle className="mr-auto" isAllSelected={batch.isAllSelected} onClick={batch.toggleAll} />
      )}
      <Button variant="outline" disabled={isPublishing} onClick={batch.end}>
        {t('knowledge.editor.publishCancelBtn')}
      </Button>
      <Button busy={isPublishing} disabled={!count} onClick={onPublish}>
        {isPublishing ? t('knowledge.editor.publishSyncing') : label}
      </Button>
    </DialogFooter>
  )
}

export const SelectAllToggle = ({
  isAllSelected,
  ...props
}: {
  isAllSelected: boolean
  className: string
  onClick(): void
}) => (
  <Button variant="link" size="sm" {...props}>
    {t(isAllSelected ? 'knowledge.editor.publishDeselectAll' : 'knowledge.editor.publishSelectAll')}
  </Button>
)
