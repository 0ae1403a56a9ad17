import { tracker } from '../../usage/tracker'
import { useWorkspaceStore } from '../../workspace-store'
import { messageProperties } from '../chat-usage'
import { qualifyPath } from './file-paths'

interface FileReferenceTracking {
  /** Absent when the caller records the click itself. */
  event?: Parameters<typeof tracker.track>[0]
  threadId?: string | null
  messageId?: string
  extra?: { is_directory?: boolean; from_search?: boolean; [property: string]: unknown }
}

/** Opens a file or folder of the current brand in the knowledge tab, or else in the local file viewer. */
export function openBrandPath(path: string) {
  const { currentBrand, navigateToPath, setViewingLocalFilePath } = useWorkspaceStore.getState()
  const qualified = qualifyPath(path, currentBrand?.id)
  if (!navigateToPath(qualified)) setViewingLocalFilePath(qualified)
}

/** Opens a reference that the user clicked, and records the click. */
export function navigateToFileReference(path: string, tracking?: FileReferenceTracking) {
  if (tracking?.event) {
    const { event, threadId, messageId, extra } = tracking
    tracker.track(event, {
      ...messageProperties(threadId, messageId),
      ...extra,
      ...(event === 'workspace_chat_attachment_click' && {
        file_path: path,
        is_directory: !!extra?.is_directory,
      }),
    })
  }
  useWorkspaceStore.getState().setSearchHistoryActive(!!tracking?.extra?.from_search)
  openBrandPath(path)
}
