import { MessageSquare } from 'lucide-react'
import { toast } from 'sonner'
import { encodeAttachedTagPath } from '../../chat/attached-path'
import { text } from '../../texts'
import { useWorkspaceStore } from '../../workspace-store'
import type { FileSession } from '../editing/file-session'
import { fileNameOf } from '../file-types'
import { formatLineTag, type LineRange } from './line-range'
import type { Passage } from './passage'

const t = text('workspace')

/** The floating button that turns a selected passage into a chip in the composer. */
export function AddToConversation({
  passage,
  filePath,
  findLines,
  track,
  onAdded,
}: {
  passage: Passage
  filePath: string
  findLines(passage: Passage): LineRange | undefined
  track: FileSession['track']
  onAdded(): void
}) {
  function handleAddToConversation() {
    const { insertChipToComposer } = useWorkspaceStore.getState()
    if (!insertChipToComposer)
      return void toast.error(t('composerNotReady'), { description: t('composerNotReadyDesc') })
    const lines = findLines(passage)
    const tag = lines ? formatLineTag(lines) : ''
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    getSelection()?.removeAllRanges()
    insertChipToComposer({
      name: (fileNameOf(filePath) || '未命名') + tag,
      path: encodeAttachedTagPath(filePath + tag),
      kind: 'text',
      content: passage.text,
    })
    track('editor_add_to_conversation', {
      file_path: filePath,
      selection_length: passage.text.length,
      start_line: lines?.startLine,
      end_line: lines?.endLine,
    })
    onAdded()
  }

  return (
    <button
      type="button"
      style={{ top: passage.top, left: `clamp(60px, ${passage.left}px, 100% - 60px)` }}
      className="absolute z-10 flex h-8 -translate-x-1/2 items-center gap-1.5 rounded-control bg-foreground px-3 text-caption whitespace-nowrap text-card shadow-menu select-none"
      // Keeps the focus and the selection in the editor.
      onMouseDown={event => event.preventDefault()}
      onClick={handleAddToConversation}
    >
      <MessageSquare className="size-3.5" />
      添加至对话
    </button>
  )
}
