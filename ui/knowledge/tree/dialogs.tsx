import { useId, useState } from 'react'
import { getDisplayPath } from '../../../common/knowledge'
import { KNOWLEDGE_ROOT, type KnowledgePath } from '../../../common/knowledge-path'
import type { ConflictResolution } from '../../../common/knowledge-records'
import { Button } from '../../kit/button'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialog'
import { text } from '../../texts'

const t = text('workspace')

/** Asks how to resolve a name conflict during a move. */
export function ConflictResolutionDialog({
  open,
  isResolvingConflict,
  onResolve,
  onClose,
}: {
  open: boolean
  isResolvingConflict: boolean
  onResolve(resolution: ConflictResolution): void
  onClose(): void
}) {
  const descriptionId = useId()
  const choice = (resolution: ConflictResolution) => ({
    disabled: isResolvingConflict,
    onClick: () => onResolve(resolution),
  })
  return (
    <Dialog
      open={open}
      onClose={() => isResolvingConflict || onClose()}
      className="max-w-96"
      aria-describedby={descriptionId}
    >
      <DialogHeader className="px-5">
        <DialogTitle className="pr-0 text-heading">同名文件/目录冲突</DialogTitle>
      </DialogHeader>
      <DialogContent className="px-5 pt-1 pb-4">
        <DialogDescription id={descriptionId}>
          目标目录下已存在同名节点。您可以选择覆盖现有节点、保留两者（同名冲突的文件自动重命名），或者取消移动。
        </DialogDescription>
      </DialogContent>
      <DialogFooter className="px-5 py-3">
        <Button variant="outline" data-autofocus {...choice('cancel')}>
          {t('common:cancel')}
        </Button>
        <Button variant="outline" className="border-primary text-primary" {...choice('keepBoth')}>
          保留两者
        </Button>
        <Button variant="destructive" {...choice('overwrite')}>
          覆盖旧节点
        </Button>
      </DialogFooter>
    </Dialog>
  )
}

/** Asks before a folder is deleted. It is open while it has a path. */
export function DeleteFolderDialog({
  path,
  isDeleting,
  ...buttons
}: {
  path: KnowledgePath | undefined
  isDeleting: boolean
  onConfirm(): void
  onCancel(): void
}) {
  // The text keeps its path while the dialog fades out.
  const [shownPath, setShownPath] = useState(KNOWLEDGE_ROOT)
  if (path && path !== shownPath) setShownPath(path)
  return (
    <ConfirmDialog
      open={!!path}
      variant="destructive"
      title={t('knowledge.list.deleteDirTitle')}
      description={t('knowledge.list.deleteDirConfirm', { path: getDisplayPath(shownPath) })}
      confirmLabel={t('knowledge.list.deleteDirConfirmButton')}
      loading={isDeleting}
      {...buttons}
    />
  )
}
