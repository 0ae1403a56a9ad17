import { toast } from 'sonner'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { isLocked } from './rows'
import type { TreeState } from './use-tree-state'

export interface NodeActions {
  onActivate(node: KnowledgeTreeNode): void
  onRename(node: KnowledgeTreeNode): void
  onDelete(node: KnowledgeTreeNode): void
}

/** Returns what a key does in the tree, or nothing when the key is not the tree's. */
export function actionOfKey(
  { key, shiftKey }: { key: string; shiftKey: boolean },
  tree: TreeState,
  rowsPerPage: number,
  { onActivate, onRename, onDelete }: NodeActions,
): (() => void) | undefined {
  const { rows } = tree
  const index = tree.indexOf(tree.cursor?.id)
  const goTo = (target: number) => () => {
    const { id } = rows[Math.max(0, Math.min(target, rows.length - 1))].node
    if (shiftKey) tree.selectUpTo(id)
    else tree.select(id)
  }
  const moves: Record<string, number> = {
    ArrowDown: index + 1,
    ArrowUp: index - 1,
    PageDown: index + rowsPerPage,
    PageUp: index - rowsPerPage,
    Home: 0,
    End: rows.length - 1,
  }
  if (key in moves) return goTo(moves[key])
  if (index < 0) return

  const { node, parentId } = rows[index]
  const isOpen = tree.openIds.has(node.id)
  const toggle = () => tree.toggle(node.id)
  const actions: Record<string, (() => void) | false> = {
    ArrowRight: node.kind === 'dir' && (isOpen ? goTo(index + 1) : toggle),
    ArrowLeft: isOpen ? toggle : !!parentId && goTo(tree.indexOf(parentId)),
    Enter: () => onActivate(node),
    ' ': () => onActivate(node),
    F2: !isLocked(node) && (() => onRename(node)),
    Delete:
      tree.selectedIds.size > 1
        ? () => toast.warning('一次只能删除一个文件或文件夹，请只选中要删除的那一个')
        : !isLocked(node) && (() => onDelete(node)),
  }
  return actions[key] || undefined
}
