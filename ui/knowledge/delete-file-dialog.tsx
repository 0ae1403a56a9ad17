import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { toast } from 'sonner'
import { errorMessage } from '../../common/error-message'
import { canHaveCompanion, getDisplayPath } from '../../common/knowledge'
import { ConfirmDialog } from '../kit/confirm-dialog'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import type { DocumentItem } from './item-of-path'
import { knowledgeApi } from './knowledge-api'

const t = text('workspace')

const trackDelete = (item: DocumentItem, status: string, error?: unknown) =>
  tracker.track('workspace_knowledge_delete', {
    brand_id: item.brand_id,
    kind: 'file',
    path: item.file_path,
    status,
    error_message: error ? errorMessage(error) : undefined,
  })

/** Deletes the file and its index entries. A failure is shown and thrown. */
export async function deleteFile(item: DocumentItem) {
  try {
    await knowledgeApi.delete({ id: item.id, brandId: item.brand_id })
    trackDelete(item, 'success')
  } catch (error) {
    console.error('Failed to delete knowledge file:', error)
    trackDelete(item, 'failure', error)
    toast.error(t('knowledge.list.deleteFileFailed'), { description: errorMessage(error) })
    throw error
  }
}

/** Asks before a file is deleted. It is open while it has an item. */
export function DeleteFileDialog({
  item,
  onConfirm,
  onCancel,
}: {
  item: DocumentItem | undefined
  /** The dialog is busy until this settles. */
  onConfirm(item: DocumentItem): Promise<void>
  onCancel(): void
}) {
  const { mutate, isPending } = useMutation({ mutationFn: onConfirm })
  // The name stays while the dialog fades out.
  const [shown, setShown] = useState(item)
  if (item && item !== shown) setShown(item)
  return (
    <ConfirmDialog
      open={!!item}
      variant="destructive"
      title={t('knowledge.editor.delete')}
      description={t(
        item && canHaveCompanion(item.file_path)
          ? 'knowledge.editor.deleteWithTextConfirm'
          : 'knowledge.editor.deleteConfirm',
      )}
      confirmLabel={t('knowledge.editor.delete')}
      loading={isPending}
      onConfirm={() => item && mutate(item)}
      onCancel={() => {
        if (item) trackDelete(item, 'cancel')
        onCancel()
      }}
    >
      {shown && <p className="mt-2 wrap-anywhere">{getDisplayPath(shown.file_path)}</p>}
    </ConfirmDialog>
  )
}
