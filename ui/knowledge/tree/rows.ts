import type { KnowledgeTreeNode } from '../../../common/knowledge-records'

export const ROW_HEIGHT = 28
/** The space above the first row. */
export const TOP_PADDING = 8

/** The id of the knowledge folder itself, which is the parent of the top level. */
export const ROOT_ID = ''
/** The id of the row in which a new entry is named. No file can have it. */
export const NEW_ENTRY_ID = '/new'

export type NodeKind = KnowledgeTreeNode['kind']

export interface Row {
  node: KnowledgeTreeNode
  /** Counted from 0. */
  level: number
  parentId: string
}

export const lastSegment = (path: string) => path.slice(path.lastIndexOf('/') + 1)
export const parentIdOf = (id: string) => id.slice(0, Math.max(0, id.lastIndexOf('/')))
export const childId = (parentId: string, name: string) => (parentId ? `${parentId}/${name}` : name)

/** Returns the ids of all folders above a node. */
export const ancestorIdsOf = (id: string): string[] =>
  id.includes('/') ? [...ancestorIdsOf(parentIdOf(id)), parentIdOf(id)] : []

/** Returns the folder itself, the folder that holds a file, or the top level without a node. */
export const folderIdOf = (node: KnowledgeTreeNode | undefined) =>
  !node ? ROOT_ID : node.kind === 'dir' ? node.id : parentIdOf(node.id)

/** System folders and files cannot be renamed, moved or deleted. */
export const isLocked = (node: KnowledgeTreeNode) => !!(node.isSystemDir || node.isSystemFile)

/** Returns the rows that the open folders show. A new entry comes first in its folder. */
export function visibleRows(
  nodes: KnowledgeTreeNode[],
  openIds: ReadonlySet<string>,
  newEntry?: { kind: NodeKind; parentId: string },
): Row[] {
  const rows: Row[] = []
  function add(children: KnowledgeTreeNode[], level: number, parentId: string) {
    if (newEntry?.parentId === parentId)
      rows.push({ node: { id: NEW_ENTRY_ID, name: '', path: '', kind: newEntry.kind }, level, parentId })
    for (const node of children) {
      rows.push({ node, level, parentId })
      if (openIds.has(node.id)) add(node.children ?? [], level + 1, node.id)
    }
  }
  add(nodes, 0, ROOT_ID)
  return rows
}
