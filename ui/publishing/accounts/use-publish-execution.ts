import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { toast } from 'sonner'
import type {
  PublishPlatformMeta,
  PublishPlatformResult,
  PublishProgress,
} from '../../../common/platform-publish'
import { desktopAPI } from '../../bridge'
import { text } from '../../texts'
import type { PublishKnowledgeFile } from '../prepare-article'
import { trackPublishing } from './track-publishing'
import { loginKey } from './use-platform-rows'

const t = text('workspace')
const FAILED = '发布失败'

type NamedPlatform = Pick<PublishPlatformMeta, 'code' | 'name'>

/**
 * Runs publish requests. A request goes on, and still shows its outcome, after the dialog has closed. `running` holds
 * the platforms to which the main process is posting the document.
 */
export function usePublishExecution(file: PublishKnowledgeFile, running: string[]) {
  const client = useQueryClient()
  const [requested, setRequested] = useState<string[]>([])
  const [progress, setProgress] = useState<Record<string, PublishProgress | undefined>>({})

  async function publish(chosen: NamedPlatform[], coverNames: string[]) {
    const platforms = chosen.map(({ code }) => code)
    const track = (action: string, properties: Record<string, unknown>) =>
      trackPublishing('workspace_knowledge_editor_publish', file, action, {
        platform_codes: platforms,
        ...properties,
      })
    setRequested(platforms)
    const stopListening = desktopAPI.platformPublish.onProgress(event =>
      setProgress(current => ({ ...current, [event.platformCode]: event })),
    )
    const { data: results, error } = await desktopAPI.platformPublish.publish({
      brandId: file.brandId,
      filePath: file.filePath,
      platforms,
      options: { publishDirectly: true },
      ...(coverNames.length > 0 && { coverImageNames: coverNames }),
    })
    if (error) {
      track('publish_failed', { error_code: error.code })
      // An unexpected failure has no message for users.
      toast.error(error.code === 'internal' ? FAILED : error.message)
    } else {
      showResults(results, chosen)
      // A login that has expired is often only noticed now. The card then offers to log in again.
      for (const { platformCode, success } of results)
        if (!success) void client.invalidateQueries({ queryKey: loginKey(platformCode) })
      const successCount = results.filter(({ success }) => success).length
      track('publish_complete', {
        success_count: successCount,
        failed_count: results.length - successCount,
      })
    }
    stopListening()
    setRequested([])
    setProgress({})
  }

  const targets = [...requested, ...running]
  return { targets, isPublishing: targets.length > 0, progress, publish }
}

function showResults(results: PublishPlatformResult[], platforms: NamedPlatform[]) {
  for (const { platformCode, success, error, imageFailures, isInReview } of results) {
    // The code alone does not tell the user which card is meant.
    const description = platforms.find(({ code }) => code === platformCode)?.name
    if (!success) toast.error(`${platformCode}: ${error?.message || FAILED}`, { description })
    else if (imageFailures?.length)
      toast.warning(`${imageFailures.length} 张图片未上传，请到平台上检查文章`, { description })
    if (isInReview) toast.info('文章已提交，平台审核通过后才会公开', { description })
  }
  if (results.some(({ success, isInReview }) => success && !isInReview))
    toast.success(t('knowledge.editor.publishSuccess'))
}
