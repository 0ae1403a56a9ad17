import { childPath, KNOWLEDGE_ROOT, type KnowledgePath, parentPath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'

export const ROW_HEIGHT = 28
/** The space above the first row. */
export const TOP_PADDING = 8

/** The id of the row in which a new entry is named. No file can have it. */
export const NEW_ENTRY_ID = childPath(KNOWLEDGE_ROOT, '/new')

export type NodeKind = KnowledgeTreeNode['kind']

export interface Row {
  node: KnowledgeTreeNode
  /** Counted from 0. */
  level: number
  parentId: KnowledgePath
}

export const lastSegment = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** Returns the ids of all folders above an entry. */
export const ancestorIdsOf = (id: KnowledgePath): KnowledgePath[] =>
  id === KNOWLEDGE_ROOT ? [] : [...ancestorIdsOf(parentPath(id)), parentPath(id)]

/** Returns the folder itself, the folder that holds a file, or the top level without a node. */
export const folderIdOf = (node: KnowledgeTreeNode | undefined) =>
  !node ? KNOWLEDGE_ROOT : node.kind === 'dir' ? node.id : parentPath(node.id)

/** System folders and files cannot be renamed, moved or deleted. */
export const isLocked = (node: KnowledgeTreeNode) => !!(node.isSystemDir || node.isSystemFile)

/** Returns the rows that the open folders show. A new entry comes first in its folder. */
export function visibleRows(
  nodes: KnowledgeTreeNode[],
  openIds: ReadonlySet<string>,
  newEntry?: { kind: NodeKind; parentId: KnowledgePath },
): Row[] {
  const rows: Row[] = []
  function add(children: KnowledgeTreeNode[], level: number, parentId: KnowledgePath) {
    if (newEntry?.parentId === parentId)
      rows.push({
        node: { id: NEW_ENTRY_ID, name: '', path: NEW_ENTRY_ID, kind: newEntry.kind },
        level,
        parentId,
      })
    for (const node of children) {
      rows.push({ node, level, parentId })
      if (openIds.has(node.id)) add(node.children ?? [], level + 1, node.id)
    }
  }
  add(nodes, 0, KNOWLEDGE_ROOT)
  return rows
}
