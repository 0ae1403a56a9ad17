import { FilePlus, FolderPlus, MessageSquare, Pencil, Send, Trash2 } from 'lucide-react'
import { useRef } from 'react'
import { createPortal } from 'react-dom'
import { extensionOf } from '../../../common/knowledge'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '../../kit/menu'
import { Hint } from '../../kit/tooltip'
import { isLocked, type NodeKind } from './rows'

/** Where the menu opens, and for which node. The menu of the top level has none. */
export interface MenuState {
  x: number
  y: number
  node?: KnowledgeTreeNode
}

export function KnowledgeListContextMenu({
  menuState: { x, y, node },
  onClose,
  restoreFocus,
  onCreate,
  onAddToChat,
  onPublish,
  onRename,
  onDelete,
}: {
  menuState: MenuState
  onClose(): void
  restoreFocus(): void
  onCreate(kind: NodeKind): void
  /** Absent when there is nothing to add. */
  onAddToChat?(): void
  onPublish(node: KnowledgeTreeNode): void
  onRename(node: KnowledgeTreeNode): void
  onDelete(node: KnowledgeTreeNode): void
}) {
  // An open menu holds the focus, so the chosen action runs once the menu is gone.
  const chosen = useRef<() => void>(undefined)
  const choose = (action?: () => void) => () => (chosen.current = action)
  const canPublish = !!node && extensionOf(node.path) === 'md'

  return createPortal(
    <Menu open onOpenChange={onClose}>
      <MenuTrigger render={<span className="fixed" style={{ left: x, top: y }} />} />
      <MenuContent
        aria-label="文件操作"
        aria-labelledby={undefined}
        loop
        sideOffset={2}
        className="min-w-38"
        onCloseAutoFocus={event => {
          event.preventDefault()
          restoreFocus()
          chosen.current?.()
        }}
      >
        <MenuItem onSelect={choose(() => onCreate('file'))}>
          <FilePlus />
          新建文档
        </MenuItem>
        <MenuItem onSelect={choose(() => onCreate('dir'))}>
          <FolderPlus />
          新建子目录
        </MenuItem>
        <MenuSeparator />
        <MenuItem disabled={!onAddToChat} onSelect={choose(onAddToChat)}>
          <MessageSquare />
          添加至对话
        </MenuItem>
        {node?.kind === 'file' && (
          // The entry stays focusable while it is unavailable, so that the keyboard reaches the reason too.
          <Hint text={canPublish ? undefined : '仅支持 Markdown 文件发布'} side="left">
            <MenuItem
              aria-disabled={!canPublish}
              className="aria-disabled:opacity-40"
              onSelect={canPublish ? choose(() => onPublish(node)) : event => event.preventDefault()}
            >
              <Send />
              发布
            </MenuItem>
          </Hint>
        )}
        {node && !isLocked(node) && (
          <>
            {node.kind === 'dir' && <MenuSeparator />}
            <MenuItem onSelect={choose(() => onRename(node))}>
              <Pencil />
              重命名
            </MenuItem>
            <MenuItem destructive onSelect={choose(() => onDelete(node))}>
              <Trash2 />
              删除
            </MenuItem>
          </>
        )}
      </MenuContent>
    </Menu>,
    document.body,
  )
}
