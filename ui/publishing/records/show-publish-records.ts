import { useWorkspaceStore } from '../../workspace-store'

/** Navigates from any screen to an article in the list of published articles. */
export function showPublishRecords(articleTitle: string, highlightRecordId?: string) {
  window.dispatchEvent(new Event('close-publish-flow'))
  const workspace = useWorkspaceStore.getState()
  workspace.setActiveTab('preference')
  workspace.setIsRightPanelOpen(true)
  workspace.triggerPublishTrackingNav({ searchKeyword: articleTitle, highlightRecordId, source: 'all' })
}
