import { useQuery, useQueryClient } from '@tanstack/react-query'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'
import { useKnowledgeFileWatcher } from './file-watchers'

const emptyTree: KnowledgeTreeNode[] = []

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
  useKnowledgeFileWatcher(enabled ? brandId : null, { onNewFile: refresh, onFileModified: refresh })

  return {
    tree: data ?? emptyTree,
    isLoading: isFetching,
    error: isError ? '获取知识库目录失败，请刷新页面重试' : null,
    refresh,
  }
}
