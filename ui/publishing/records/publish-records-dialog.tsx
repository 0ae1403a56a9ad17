import { Dialog, DialogClose, DialogContent, DialogHeader, DialogTitle } from '../../kit/dialog'
import { EmptyState } from '../../kit/placeholders'
import { text } from '../../texts'
import { PublishRecordList } from './publish-record-list'

const t = text('workspace')

/** The records of one document on one content platform or medium. */
export const PublishRecordsDialog = ({
  open,
  onOpenChange,
  platformName,
  zIndex,
  ...list
}: {
  open: boolean
  onOpenChange(open: boolean): void
  brandId: string
  publisher: string
  docId: string
  platformName: string
  onRecordChange?(): void
  /** The z-index class of the dialog's layer. */
  zIndex?: string
}) => (
  <Dialog open={open} onClose={() => onOpenChange(false)} zIndex={zIndex} className="max-w-160">
    <DialogHeader className="px-5 pb-4">
      <DialogTitle>{t('knowledge.editor.publishRecordsTitle', { platform: platformName })}</DialogTitle>
      <DialogClose />
    </DialogHeader>
    <DialogContent className="px-0 pt-0 pb-2">
      {list.brandId && list.publisher && list.docId ? (
        <PublishRecordList {...list} showHeader={false} showAddEntry={false} disablePagination />
      ) : (
        <EmptyState title={t('knowledge.editor.publishNoPlatforms')} />
      )}
    </DialogContent>
  </Dialog>
)
