import { toast } from 'sonner'
import { AppError } from '../../../common/app-error'
import { errorMessage } from '../../../common/error-message'
import { extensionOf, MAX_EXPORT_LENGTH } from '../../../common/knowledge'
import { KNOWLEDGE_ROOT } from '../../../common/knowledge-path'
import { replaceImageSources } from '../../../common/markdown-images'
import { desktopAPI } from '../../bridge'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { describeSaveFailure } from '../../viewers/editing/save-failure'
import { fileNameOf } from '../../viewers/file-types'
import { isTooLongByPictures } from '../../viewers/markdown/embedded-pictures'
import { findLocalPicture } from '../../viewers/markdown/find-local-picture'
import type { DocumentItem } from '../item-of-path'
import { brandPathOf, bridgePathOf } from './document-files'

const t = text('workspace')

export type ExportFormat = 'docx' | 'pdf'

const NOT_READY = { description: '文档未能读取或保存，请处理后重试' }

/** `save` puts the text on show into the file, or throws. */
export async function downloadDocument(item: DocumentItem, save: () => Promise<void>) {
  let isReady = false
  try {
    await save()
    isReady = true
    const { data, error } = await desktopAPI.dialogs.saveFile({
      sourcePath: bridgePathOf(item),
      defaultName: fileNameOf(item.file_path),
    })
    if (error) throw new AppError(error.code, error.message, error.details)
    if (!data?.filePath) return
    tracker.track('workspace_knowledge_editor_download', {
      brand_id: item.brand_id,
      item_id: item.id,
      file_path: item.file_path,
      file_type: extensionOf(item.file_path),
    })
    toast.success(t('knowledge.editor.exportSuccess', { path: data.filePath }))
  } catch (error) {
    console.error('Failed to download document:', error)
    toast.error('下载失败', isReady ? { description: describeSaveFailure(error) } : NOT_READY)
  }
}

/** An export resolves picture paths from the knowledge folder, but the editor also shows those beside the document. */
function withPicturesFromRoot(markdown: string, item: DocumentItem) {
  const root = `${brandPathOf({ ...item, file_path: KNOWLEDGE_ROOT })}/`
  return replaceImageSources(markdown, async source => {
    const path = await findLocalPicture(source, brandPathOf(item))
    return path?.startsWith(root) ? encodeURI(path.slice(root.length)) : undefined
  })
}

/** `read` returns the text on show once the file holds it, or throws. */
export async function exportDocument(item: DocumentItem, read: () => Promise<string>, format: ExportFormat) {
  const track = (outcome: Record<string, unknown>) =>
    tracker.track('workspace_knowledge_editor_export', {
      brand_id: item.brand_id,
      item_id: item.id,
      format,
      ...outcome,
    })
  let content: string | undefined
  try {
    content = await read()
    const { data, error } = await desktopAPI.dialogs.exportDocument({
      markdown: await withPicturesFromRoot(content, item),
      format,
      fileName: fileNameOf(item.file_path).replace(/\.(md|markdown|txt)$/i, ''),
      brandId: item.brand_id,
      title: item.title,
    })
    if (error) throw new AppError(error.code, error.message, error.details)
    if (!data || data.canceled) return track({ status: 'cancel', duration_ms: data?.durationMs })
    track({
      status: 'success',
      file_path: data.filePath,
      content_length: content.length,
      file_size: data.byteSize,
      convert_duration: data.durationMs,
    })
    toast.success(t('knowledge.editor.exportSuccess', { path: data.filePath }), {
      description: data.missingPictures
        ? `有 ${data.missingPictures} 张图片未能载入，文件里没有它们`
        : undefined,
    })
  } catch (error) {
    console.error('Failed to export document:', error)
    track({ status: 'failure', error_message: errorMessage(error) })
    if (content === undefined) toast.error(t('knowledge.editor.exportFailed'), NOT_READY)
    else
      toast.error(t('knowledge.editor.exportFailed'), {
        description: isTooLongByPictures(content, MAX_EXPORT_LENGTH)
          ? '文中的图片太大。请删除后重新粘贴，图片会自动缩小'
          : describeSaveFailure(error),
      })
  }
}
