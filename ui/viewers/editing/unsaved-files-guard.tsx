import { useEffect } from 'react'
import { toast } from 'sonner'
import { useStore } from 'zustand'
import { checkBeforeClose, logFailure } from '../../app/close-checks'
import { desktopAPI } from '../../bridge'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import { useConfirm } from '../../kit/use-confirm'
import { followDocuments } from './drafts'
import type { FileSession } from './file-session'
import { saveAllFiles, unfinishedImports, unfinishedPastes, unsavedFiles } from './unsaved-files'

const SLOW_SAVE_MS = 500

/**
 * Saves all documents before the window closes, and asks the user when one cannot be saved or files are still being
 * imported. Drafts follow their files.
 */
export function UnsavedFilesGuard() {
  const hasUnsavedFile = useStore(unsavedFiles, files => files.size > 0)
  const hasUnfinishedPaste = useStore(unfinishedPastes, pastes => pastes.size > 0)
  const isImporting = useStore(unfinishedImports, imports => imports.size > 0)
  const isUnsaved = hasUnsavedFile || hasUnfinishedPaste || isImporting
  const { confirm, dialogProps } = useConfirm(isUnsaved)

  useEffect(() => {
    void desktopAPI.window.setUnsavedText(isUnsaved).catch(logFailure)
    if (!isUnsaved) return
    return checkBeforeClose(async () => {
      const failed = await saveAllWithNotice()
      if (failed.length && !(await confirm(questionAbout(failed)))) return false
      return !unfinishedImports.getState().size || confirm(QUESTION_ABOUT_IMPORTS)
    })
  }, [isUnsaved, confirm])

  useEffect(() => desktopAPI.knowledge.onMoved(followDocuments), [])

  return <ConfirmDialog {...dialogProps} />
}

const QUESTION_ABOUT_IMPORTS = {
  title: '文件正在导入',
  description: '部分文件还没有导入知识库。现在关闭，下次启动时可以继续导入。',
  confirmLabel: '仍然关闭',
  cancelLabel: '继续导入',
  variant: 'destructive',
} as const

async function saveAllWithNotice() {
  const id = 'saving-before-close'
  const notice = setTimeout(() => toast.loading('正在保存文档，完成后自动关闭', { id }), SLOW_SAVE_MS)
  await Promise.allSettled(unfinishedPastes.getState())
  const failed = await saveAllFiles()
  clearTimeout(notice)
  toast.dismiss(id)
  return failed
}

function questionAbout(sessions: FileSession[]) {
  const unsaved = sessions.map(session => session.store.getState().unsaved)
  const names = sessions.map(({ fileName }) => `「${fileName}」`).join('')
  const cause = unsaved.find(state => state?.cause)?.cause
  const isLost = unsaved.some(state => !state?.hasDraft)
  return {
    title: '文档尚未保存',
    description: `${names}的修改没有保存${cause ? `：${cause}` : ''}。${
      isLost ? '现在关闭会丢失这些修改。' : '关闭后修改会留作草稿，下次打开文档时可以恢复。'
    }`,
    confirmLabel: '仍然关闭',
    cancelLabel: '返回',
    variant: isLost ? ('destructive' as const) : ('default' as const),
  }
}
