import { ArrowLeft, Send, Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import { toast } from 'sonner'
import { errorMessage } from '../../../common/error-message'
import { extensionOf } from '../../../common/knowledge'
import { KnowledgeFileIcon } from '../../chat/files/knowledge-file-icon'
import { Button } from '../../kit/button'
import { IconButton } from '../../kit/icon-button'
import { PanelHeader } from '../../kit/panel-header'
import { Hint } from '../../kit/tooltip'
import { openPublishFlow } from '../../publishing/publish-flow-store'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import { draftsOfDocument } from '../../viewers/editing/drafts'
import { type FileEditorHandle, UnifiedFileEditor } from '../../viewers/unified-file-editor'
import { DeleteFileDialog, deleteFile } from '../delete-file-dialog'
import { useBrandFileWatcher } from '../file-watchers'
import type { DocumentItem } from '../item-of-path'
import { brandPathOf, type DocumentContent, isTextItem } from './document-files'
import { DownloadMenu } from './download-menu'

const t = text('workspace')

/** The pane of one knowledge document. Its host mounts a new one for every item. */
export function KnowledgeEditor({
  item,
  loadContent,
  saveContent,
  onBack,
  onDeleted,
}: {
  item: DocumentItem
  loadContent(item: DocumentItem): Promise<DocumentContent>
  saveContent(item: DocumentItem, content: string, expected?: string): Promise<void>
  onBack(): void
  onDeleted(item: DocumentItem): void
}) {
  useTrackScreen('workspace_tab_knowledge_editor')
  const editor = useRef<FileEditorHandle>(null)
  const [isDeleteOpen, setIsDeleteOpen] = useState(false)
  const fileType = extensionOf(item.file_path) || 'txt'
  const event = { brand_id: item.brand_id, item_id: item.id, file_path: item.file_path }

  const [refreshCount, setRefreshCount] = useState(0)
  useBrandFileWatcher(item.brand_id, item.file_path, ({ filename }) => {
    if (filename === item.file_path) setRefreshCount(count => count + 1)
  })

  async function save(content: string, expected?: string) {
    try {
      await saveContent(item, content, expected)
      tracker.track('workspace_knowledge_editor_save', { ...event, status: 'success' })
    } catch (error) {
      const failure = { status: 'failure', error_message: errorMessage(error) }
      tracker.track('workspace_knowledge_editor_save', { ...event, ...failure })
      throw error
    }
  }

  /** Downloads, exports and publishing read the file, so they must not go on unless it holds the text on show. */
  async function saveShownText() {
    if (isTextItem(item) && !(await editor.current?.flushSave())) throw new Error('The document is not saved')
  }

  async function readSavedText() {
    await saveShownText()
    const { content, failure } = await loadContent(item)
    if (failure) throw new Error(`The file is ${failure}`)
    return content
  }

  async function publish() {
    try {
      const content = await readSavedText()
      tracker.track('workspace_knowledge_editor_publish', {
        ...event,
        action: 'open_dialog',
        content_length: content.length,
      })
      openPublishFlow({
        knowledgeFile: { brandId: item.brand_id, filePath: item.file_path },
        onFlushSave: saveShownText,
      })
    } catch (error) {
      console.error('Failed to prepare publishing:', error)
      toast.error('无法发布', { description: '文档未能读取或保存，请处理后重试' })
    }
  }

  async function confirmDelete() {
    await editor.current!.runDelete(() => deleteFile(item))
    setIsDeleteOpen(false)
    onDeleted(item)
  }

  const canPublish = fileType === 'md'
  return (
    <div className="relative flex h-full flex-col">
      <PanelHeader
        className="gap-1.5 pr-(--page-inset,--spacing(2)) pl-[calc(var(--page-inset,--spacing(4))_-_--spacing(2))]"
        leading={
          <IconButton label={t('knowledge.editor.back')} onClick={onBack}>
            <ArrowLeft className="size-4" />
          </IconButton>
        }
        icon={<KnowledgeFileIcon fileName={item.file_path} className="flex text-primary" />}
        title={<span title={item.title}>{item.title}</span>}
        actions={
          <>
            <DownloadMenu item={item} save={saveShownText} read={readSavedText} />
            <IconButton
              label={t('knowledge.editor.delete')}
              // The text keeps the focus. Otherwise a space typed after cancelling would press the button again.
              onMouseDown={event => event.preventDefault()}
              onClick={() => setIsDeleteOpen(true)}
            >
              <Trash2 className="size-4" />
            </IconButton>
            <Hint text={!canPublish && '仅支持 Markdown 文件发布'}>
              <Button
                size="sm"
                className="ml-1"
                disabled={!canPublish}
                onMouseDown={event => event.preventDefault()}
                onClick={publish}
              >
                <Send />
                {t('knowledge.editor.publishAction')}
              </Button>
            </Hint>
          </>
        }
      />
      <UnifiedFileEditor
        ref={editor}
        {...draftsOfDocument(item.brand_id, item.file_path)}
        fileType={fileType}
        filePath={brandPathOf(item)}
        externalRefreshTrigger={refreshCount}
        onLoad={() => loadContent(item)}
        onSave={save}
      />
      <DeleteFileDialog
        item={isDeleteOpen ? item : undefined}
        onConfirm={confirmDelete}
        onCancel={() => setIsDeleteOpen(false)}
      />
    </div>
  )
}
