import { lazy, Suspense, useEffect } from 'react'
import { useWorkspaceStore } from '../workspace-store'
import { closePublishFlow, usePublishFlowStore } from './publish-flow-store'

const PublishFlow = lazy(async () => ({ default: (await import('./publish-flow')).PublishFlow }))

/**
 * Shows the open publish flow on top of the workspace. The flow is set aside, with its selection and its payment, while
 * the user works in the embedded browser or in another brand.
 */
export function PublishFlowCoordinator({ brandId }: { brandId: string }) {
  const source = usePublishFlowStore(store => store.source)
  const isUserInBrowser = useWorkspaceStore(
    ({ activeTab, browserState }) =>
      activeTab === 'browser' && (browserState === 'awaiting_takeover' || browserState === 'taken_over'),
  )

  const { knowledgeFile } = source ?? {}
  const isShown = !isUserInBrowser && knowledgeFile?.brandId === brandId
  useEffect(() => {
    const { activeTab, setActiveTab } = useWorkspaceStore.getState()
    // After the work in the browser, the user finds the document below the flow again.
    if (isShown && activeTab === 'browser') setActiveTab('knowledge')
  }, [isShown])

  useEffect(() => {
    window.addEventListener('close-publish-flow', closePublishFlow)
    return () => {
      window.removeEventListener('close-publish-flow', closePublishFlow)
      closePublishFlow()
    }
  }, [])

  if (!source) return null
  return (
    <Suspense>
      <PublishFlow
        key={`${knowledgeFile?.brandId} ${knowledgeFile?.filePath}`}
        {...source}
        open={isShown}
        onClose={closePublishFlow}
      />
    </Suspense>
  )
}
