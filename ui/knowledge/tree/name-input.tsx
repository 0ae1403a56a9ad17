import { useLayoutEffect, useRef } from 'react'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { afterPress } from '../../kit/after-press'
import { cn } from '../../kit/cn'
import { fieldStyles } from '../../kit/field'
import { hasLeft } from '../../kit/has-left'

const stop = (event: { stopPropagation(): void }) => event.stopPropagation()

/** Edits a node's name in its row. Enter and leaving the input submit the name; Escape submits an empty one. */
export function NameInput({
  node: { name, kind },
  onFinish,
}: {
  node: KnowledgeTreeNode
  onFinish(name: string): void
}) {
  const input = useRef<HTMLInputElement>(null)
  const isCancelled = useRef(false)

  useLayoutEffect(() => {
    const dot = kind === 'file' ? name.lastIndexOf('.') : -1
    input.current!.focus()
    input.current!.setSelectionRange(0, dot > 0 ? dot : name.length)
  }, [name, kind])

  return (
    <input
      ref={input}
      aria-label={kind === 'dir' ? '文件夹名称' : '文档名称'}
      placeholder="输入名称，按 Enter 确认"
      defaultValue={name}
      spellCheck={false}
      className={cn(fieldStyles, '-ml-1 h-6 min-w-0 rounded-chip px-1 text-body-sm font-normal select-text')}
      onClick={stop}
      onPointerDown={stop}
      onContextMenu={stop}
      onKeyDown={event => {
        stop(event)
        if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return
        isCancelled.current = event.key === 'Escape'
        event.currentTarget.closest<HTMLElement>('[role=tree]')!.focus()
      }}
      onBlur={event => {
        if (!hasLeft(event)) return
        const name = isCancelled.current ? '' : event.currentTarget.value
        afterPress(() => onFinish(name))
      }}
    />
  )
}
