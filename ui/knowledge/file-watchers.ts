import { useEffect, useEffectEvent } from 'react'
import type { WindowEvents } from '../../common/ipc/events'
import { KNOWLEDGE_ROOT } from '../../common/knowledge-path'
import { desktopAPI } from '../bridge'

type BrandFileChange = WindowEvents['brand-files:changed']

/** Reports changes of the brand's files whose path begins with the prefix. Without a brand it reports nothing. */
export function useBrandFileWatcher(
  brandId: string | null | undefined,
  prefix: string,
  onFilesChanged: (change: BrandFileChange) => void,
) {
  const notify = useEffectEvent(onFilesChanged)
  useEffect(() => {
    if (!brandId) return
    return desktopAPI.brands.onBrandFilesChanged((_, change) => {
      if (change.brandId !== brandId || !change.filename.startsWith(prefix)) return
      try {
        notify(change)
      } catch (error) {
        console.error('Error in useBrandFileWatcher callback:', error)
      }
    })
  }, [brandId, prefix])
}

interface KnowledgeFileListeners {
  /** A file appeared, vanished or got a new name. The path begins with "knowledge/". */
  onNewFile?(path: string): void
  onFileModified?(path: string): void
}

/** Has a changed knowledge file indexed again, and then reports the change. */
export function useKnowledgeFileWatcher(
  brandId: string | null | undefined,
  listeners: KnowledgeFileListeners,
) {
  const notify = useEffectEvent(({ eventType, filename }: BrandFileChange) =>
    eventType === 'rename' ? listeners.onNewFile?.(filename) : listeners.onFileModified?.(filename),
  )
  useBrandFileWatcher(brandId, `${KNOWLEDGE_ROOT}/`, async change => {
    await desktopAPI.knowledge
      .syncFileChange(change)
      .catch(error => console.error('[useKnowledgeFileWatcher] Failed to sync knowledge file change:', error))
    notify(change)
  })
}
