import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { formatDate } from '../../kit/format'
import { Spinner } from '../../kit/spinner'
import { language, text } from '../../texts'
import { type FileSession, isOverLimit, type SessionState } from './file-session'

const t = text('workspace')

const localTime = (time: string | number) => new Date(time).toLocaleString(language)

/** Questions are bars and not dialogs, because a dialog would take the keys that the user is typing. */
export function QuestionBar({ session }: { session: FileSession }) {
  const reason = useStore(session.store, state => state.unsaved?.reason)
  const hasDraft = useStore(session.store, state => state.unsaved?.hasDraft)
  const draft = useStore(session.store, state => state.offeredDraft)
  const lastModified = useStore(session.store, state => state.shown?.lastModified)

  if (reason === 'changed')
    return (
      <Bar
        title="此文档已在别处被修改，您的修改尚未保存"
        detail={
          hasDraft
            ? '查看新版本时，您的修改会留作草稿'
            : '您的修改太大，无法留作草稿。查看新版本前，请先复制要保留的内容'
        }
      >
        {hasDraft ? (
          <Choice onClick={() => session.takeFileVersion()}>查看新版本</Choice>
        ) : (
          <Choice onClick={() => session.takeFileVersion({ dropText: true })}>放弃修改并查看新版本</Choice>
        )}
        <Choice onClick={() => session.saveAnyway()}>用我的版本覆盖</Choice>
      </Bar>
    )
  if (reason === 'missing')
    return (
      <Bar title="此文档已被删除或移动，您的修改尚未保存" detail="要用当前内容重新创建它吗？">
        <Choice onClick={() => session.saveAnyway()}>重新创建文档</Choice>
      </Bar>
    )
  if (!draft) return null
  const fileTime = lastModified ? ` (远端更新时间: ${localTime(lastModified)})` : ''
  return (
    <Bar title="检测到本地有未保存的草稿。" detail={`草稿时间: ${localTime(draft.savedAt)}${fileTime}`}>
      <Choice onClick={() => session.applyDraft()}>恢复草稿</Choice>
      <Choice onClick={() => session.discardDraft()}>放弃草稿</Choice>
    </Bar>
  )
}

const Bar = ({ title, detail, children }: { title: string; detail: string; children: ReactNode }) => (
  <div
    role="alert"
    className="flex shrink-0 flex-wrap items-center gap-x-4 gap-y-2 border-b border-border bg-warning-soft px-(--page-inset,--spacing(4)) py-2"
  >
    <div className="flex min-w-0 grow gap-2">
      <TriangleAlert className="mt-0.5 size-4 shrink-0 text-warning" />
      <div>
        <p className="text-body-sm">{title}</p>
        <p className="text-caption text-secondary-foreground">{detail}</p>
      </div>
    </div>
    <div className="ml-auto flex gap-2">{children}</div>
  </div>
)

const Choice = (props: { onClick(): void; children: ReactNode }) => (
  <Button variant="outline" size="sm" className="bg-card" {...props} />
)

function describeStatus(
  { length, isSaving, unsaved, isFocused, lastSaved }: SessionState,
  maxLength?: number,
) {
  if (isOverLimit(length, maxLength)) return `字数超出限制（最大 ${maxLength} 字），保存已暂停`
  if (isSaving) return '保存中...'
  if (unsaved) {
    const problem = unsaved.reason === 'failed' ? '保存失败' : '尚未保存'
    return `${problem}${unsaved.cause ? `：${unsaved.cause}` : ''}${unsaved.hasDraft ? '，已保留本地草稿' : ''}`
  }
  if (isFocused) return '编辑中...'
  return lastSaved ? `已保存 ${formatDate(lastSaved, 'HH:mm:ss')}` : '已保存'
}

export function EditorFooter({
  session,
  maxLength,
  isGenerated,
}: {
  session: FileSession
  maxLength?: number
  isGenerated: boolean
}) {
  const state = useStore(session.store)
  const isOver = isOverLimit(state.length, maxLength)
  return (
    <footer
      className={cn(
        'flex h-8 shrink-0 items-center gap-3 border-t border-border px-(--page-inset,--spacing(4)) text-caption text-muted-foreground',
        (isOver || state.unsaved) && 'bg-warning-soft text-warning',
      )}
    >
      <span className={cn('mr-auto flex items-center gap-1.5', isOver && 'animate-pulse')}>
        {state.isSaving && <Spinner className="size-3" />}
        {describeStatus(state, maxLength)}
      </span>
      {isGenerated && <span>{t('messageActions.aiGenerated')}</span>}
      {maxLength !== undefined && <span>{`${state.length} / ${maxLength}`}</span>}
    </footer>
  )
}
