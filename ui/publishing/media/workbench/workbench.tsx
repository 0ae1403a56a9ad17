import { useState } from 'react'
import type { MediaPlatformItem } from '../../../../common/media-delivery'
import { ConfirmDialog } from '../../../kit/confirm-dialog'
import { Dialog } from '../../../kit/dialog'
import { useStableCallback } from '../../../kit/use-stable-callback'
import { text } from '../../../texts'
import { PublishRecordsDialog } from '../../records/publish-records-dialog'
import type { MediaSelectionWorkbenchProps } from '../checkout-payload'
import { PublishDuplicateConfirmDialog } from './duplicate-dialog'
import { WorkbenchFilterBar } from './filter-bar'
import { MediaCardGrid } from './media-card-grid'
import { MediaDetailDialog } from './media-detail-dialog'
import { SelectedMediaSidebar } from './selected-media-sidebar'
import { useWorkbench } from './use-workbench'
import { WorkbenchHeader } from './workbench-header'

const t = text('workspace')

/** The dialog in which the user picks the media that are to publish an article. */
export function MediaSelectionWorkbenchModal(props: MediaSelectionWorkbenchProps) {
  const { open, onClose, brandId, docId, articleTitle } = props
  const workbench = useWorkbench(props)
  const { catalogue, selection } = workbench
  const [detailMedium, setDetailMedium] = useState<MediaPlatformItem>()
  const [historyMedium, setHistoryMedium] = useState<MediaPlatformItem>()
  const [isExitAsked, setIsExitAsked] = useState(false)
  // Stable callbacks let a card skip the render when another card changes.
  const onToggleSelect = useStableCallback(selection.toggle)
  const onTogglePin = useStableCallback(catalogue.togglePin)

  return (
    <Dialog
      open={open}
      onClose={() => (selection.items.length ? setIsExitAsked(true) : onClose())}
      closeOnBackdropClick={false}
      // It asks before it drops the selection.
      closeOnEscape
      className="h-full max-w-420 bg-card"
    >
      <WorkbenchHeader
        articleTitle={articleTitle}
        activeTab={catalogue.activeTab}
        onTabChange={catalogue.switchTab}
      />
      {/* The number of card columns follows this width, so the cards keep their places when the sidebar opens. */}
      <div className="@container flex min-h-0 flex-1">
        <div className="flex min-w-0 flex-1 flex-col">
          <WorkbenchFilterBar
            activeTab={catalogue.activeTab}
            industries={catalogue.industries}
            filters={catalogue.filters}
            onChange={workbench.changeFilters}
            onReset={workbench.resetFilters}
          />
          <MediaCardGrid
            catalogue={catalogue}
            isSelected={selection.has}
            onResetFilters={workbench.resetFilters}
            onToggleSelect={onToggleSelect}
            onTogglePin={onTogglePin}
            onOpenDetail={setDetailMedium}
            onOpenPublishRecords={setHistoryMedium}
          />
        </div>
        <SelectedMediaSidebar
          selection={selection}
          isChecking={workbench.isChecking}
          onConfirm={workbench.confirm}
        />
      </div>

      {detailMedium && (
        <MediaDetailDialog
          item={detailMedium}
          isSelected={selection.has(detailMedium.code)}
          onToggleSelect={onToggleSelect}
          onClose={() => setDetailMedium(undefined)}
        />
      )}
      {historyMedium && (
        <PublishRecordsDialog
          open
          onOpenChange={() => setHistoryMedium(undefined)}
          zIndex="z-[55]"
          brandId={brandId}
          docId={docId}
          publisher={historyMedium.code}
          platformName={historyMedium.name}
          onRecordChange={catalogue.refetch}
        />
      )}
      {workbench.duplicates.length > 0 && (
        <PublishDuplicateConfirmDialog
          duplicates={workbench.duplicates}
          onClose={workbench.dismissDuplicates}
          onConfirm={workbench.proceed}
        />
      )}
      <ConfirmDialog
        open={isExitAsked}
        variant="destructive"
        title={t('mediaDelivery.exit.title')}
        description={t('mediaDelivery.exit.desc', {
          count: selection.items.length,
          totalAmount: selection.summary.total_amount,
        })}
        cancelLabel={t('mediaDelivery.exit.cancelBtn')}
        confirmLabel={t('mediaDelivery.exit.confirmBtn')}
        onCancel={() => setIsExitAsked(false)}
        onConfirm={onClose}
      />
    </Dialog>
  )
}
