/*
 * Draws the publish dialogs from the state that `usePublishFlow` returns. The mode dialog is
 * always rendered and takes an `open` flag; the others exist only while their props do. A new
 * `workbenchGeneration` changes the workbench's key, which discards its state.
 */
import { PublishDialog } from './accounts/publish-dialog'
import { PublishCheckoutDialog } from './media/checkout/checkout-dialog'
import { MediaSelectionWorkbenchModal } from './media/workbench/workbench'
import { PublishModeSelectDialog } from './publish-mode-select-dialog'
import { type PublishFlowProps, usePublishFlow } from './use-publish-flow'

export function PublishFlow(props: PublishFlowProps) {
  const flow = usePublishFlow(props)
  return (
    <>
      <PublishModeSelectDialog {...flow.modeSelect} />
      {flow.directPublish && <PublishDialog {...flow.directPublish} />}
      {flow.workbench && <MediaSelectionWorkbenchModal key={flow.workbenchGeneration} {...flow.workbench} />}
      {flow.checkout && <PublishCheckoutDialog {...flow.checkout} />}
    </>
  )
}
