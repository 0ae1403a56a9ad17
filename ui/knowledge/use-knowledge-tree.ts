import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'
import { useKnowledgeFileWatcher } from './file-watchers'

const emptyTree: KnowledgeTreeNode[] = []

const COLLECT_CHANGES_MS = 100
/** The brands whose reload is scheduled. All screens that show a brand's tree share one reload. */
const awaitingReload = new Set<string>()

/** Loads the brand's knowledge tree and reloads it when a file changes. A failed load keeps the last tree. */
export function useKnowledgeTree({
  brandId,
  enabled = true,
}: {
  brandId?: string | null
  enabled?: boolean
}) {
  const queryClient = useQueryClient()
  const queryKey = ['knowledge-tree', brandId]
  const { data, isFetching, isError } = useQuery({
    queryKey,
    queryFn: async () =>
      unwrapIpcResult(await desktopAPI.knowledge.getTree({ brandId: brandId! }), {
        channel: 'knowledge:getTree',
        silent: true,
      }),
    enabled: enabled && !!brandId,
  })

  async function refresh() {
    // A load that is under way may have missed the change.
    await queryClient.cancelQueries({ queryKey })
    await queryClient.invalidateQueries({ queryKey })
  }

  /** Turns a burst of changes into few reloads. A running load may finish, so a steady writer cannot starve it. */
  async function refreshSoon() {
    if (!brandId || awaitingReload.has(brandId)) return
    awaitingReload.add(brandId)
    await new Promise(resolve => setTimeout(resolve, COLLECT_CHANGES_MS))
    await Promise.allSettled([queryClient.getQueryCache().find({ queryKey })?.promise])
    awaitingReload.delete(brandId)
    await refresh()
  }
  useKnowledgeFileWatcher(enabled ? brandId : null, { onNewFile: refreshSoon, onFileModified: refreshSoon })

  return {
    tree: data ?? emptyTree,
    isLoading: isFetching,
    error: isError ? '获取知识库目录失败，请刷新页面重试' : null,
    refresh,
  }
}
