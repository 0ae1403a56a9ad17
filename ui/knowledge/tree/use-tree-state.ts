import { useMemo, useState } from 'react'
import { KNOWLEDGE_SYSTEM_DIR_PATHS } from '../../../common/knowledge'
import type { KnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../../common/knowledge-records'
import { useWorkspaceStore } from '../../workspace-store'
import { findNodeById } from '../tree-lookups'
import type { NamedEntry } from './names'
import { ancestorIdsOf, NEW_ENTRY_ID, visibleRows } from './rows'

export type TreeState = ReturnType<typeof useTreeState>

/** Keeps what the tree shows of its nodes: the open folders, the selection, the cursor and the name editor. */
export function useTreeState(nodes: KnowledgeTreeNode[]) {
  const [openIds, setOpenIds] = useState<ReadonlySet<KnowledgePath>>(new Set(KNOWLEDGE_SYSTEM_DIR_PATHS))
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<KnowledgePath>>(new Set())
  /** The row that the keyboard acts on. Every new object makes the view scroll to that row. */
  const [cursor, setCursor] = useState<{ id: KnowledgePath; anchorId: KnowledgePath }>()
  /** The nodes are held while a name is typed, so that a reload can neither move nor remove the input. */
  const [naming, setNaming] = useState<{ entry: NamedEntry; nodes: KnowledgeTreeNode[] }>()

  const rows = useMemo(
    () => visibleRows(naming?.nodes ?? nodes, openIds, naming?.entry.node ? undefined : naming?.entry),
    [nodes, openIds, naming],
  )
  const indexOf = (id: KnowledgePath | undefined) => rows.findIndex(row => row.node.id === id)

  const open = (...ids: KnowledgePath[]) => setOpenIds(before => new Set([...before, ...ids]))
  const moveCursor = (id: KnowledgePath) => setCursor({ id, anchorId: id })

  function select(id: KnowledgePath) {
    open(...ancestorIdsOf(id))
    setSelectedIds(new Set([id]))
    moveCursor(id)
  }

  function clearSelection() {
    setSelectedIds(new Set())
    setCursor(undefined)
  }

  useReveal(nodes, node => {
    if (!node) return clearSelection()
    select(node.id)
    if (node.kind === 'dir') open(node.id)
  })

  return {
    rows,
    indexOf,
    cursor,
    moveCursor,

    openIds,
    open,
    toggle: (id: KnowledgePath) => setOpenIds(before => toggled(before, id)),
    closeAll: () => setOpenIds(new Set()),

    selectedIds,
    /** The selected nodes that are shown, from top to bottom. */
    selectedNodes: () => rows.map(row => row.node).filter(node => selectedIds.has(node.id)),
    /** Selects one node and opens the folders above it. The node may arrive with a later reload. */
    select,
    clearSelection,
    toggleSelected(id: KnowledgePath) {
      setSelectedIds(before => toggled(before, id))
      moveCursor(id)
    },
    selectUpTo(id: KnowledgePath) {
      const anchorId = cursor && indexOf(cursor.anchorId) >= 0 ? cursor.anchorId : id
      const [from, to] = [indexOf(anchorId), indexOf(id)].sort((a, b) => a - b)
      setSelectedIds(new Set(rows.slice(from, to + 1).map(row => row.node.id)))
      setCursor({ id, anchorId })
    },

    namedEntry: naming?.entry,
    namedId: naming && (naming.entry.node?.id ?? NEW_ENTRY_ID),
    startNaming(entry: NamedEntry) {
      open(...ancestorIdsOf(entry.parentId), entry.parentId)
      setNaming({ entry, nodes })
    },
    endNaming: () => setNaming(undefined),
  }
}

function toggled(ids: ReadonlySet<KnowledgePath>, id: KnowledgePath) {
  const next = new Set(ids)
  if (!next.delete(id)) next.add(id)
  return next
}

/**
 * Reports the workspace's current knowledge node once per navigation, as soon as the tree holds it. Later reloads
 * do not report it again, because they would reopen its folders and scroll away from where the user is.
 */
function useReveal(nodes: KnowledgeTreeNode[], reveal: (node: KnowledgeTreeNode | undefined) => void) {
  const id = useWorkspaceStore(store => store.knowledgeItemId)
  const navigation = useWorkspaceStore(
    store => `${store.knowledgeNavigationNonce} ${store.knowledgeViewMode} ${store.knowledgeItemId}`,
  )
  const [revealed, setRevealed] = useState<string>()
  if (revealed === navigation) return
  const node = id ? findNodeById(nodes, id) : undefined
  if (id && !node) return
  setRevealed(navigation)
  reveal(node)
}
