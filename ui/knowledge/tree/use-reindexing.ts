import { useMutation } from '@tanstack/react-query'
import { toast } from 'sonner'
import { errorMessage } from '../../../common/error-message'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { treeApi } from './tree-api'

const t = text('common')

export const LOAD_FAILED = '获取知识库目录失败'

/** Rebuilds the brand's index and then reloads the tree. One toast shows the progress and the outcome. */
export function useReindexing(brandId: string, reload: () => Promise<void>) {
  const { mutate, isPending } = useMutation({
    async mutationFn() {
      const start = Date.now()
      const track = (outcome: object) =>
        tracker.track('workspace_knowledge_refresh', {
          brand_id: brandId,
          duration_ms: Date.now() - start,
          ...outcome,
        })
      const id = toast.loading(t('knowledge.refreshing'))
      try {
        await treeApi.rebuildIndex(brandId)
        await reload()
        track({ status: 'success' })
        toast.success(t('knowledge.refreshSuccess'), { id })
      } catch (error) {
        console.error('[KnowledgeList] Failed to rebuild the index:', error)
        track({ status: 'failure', error_message: errorMessage(error) })
        toast.error(t('knowledge.refreshFailed', { message: LOAD_FAILED }), { id })
      }
    },
  })
  return { isReindexing: isPending, reindex: () => mutate() }
}
