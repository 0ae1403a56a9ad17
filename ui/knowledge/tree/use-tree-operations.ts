import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { toast } from 'sonner'
import { errorMessage } from '../../../common/error-message'
import {
  childPath,
  isBelow,
  KNOWLEDGE_ROOT,
  type KnowledgePath,
  movedPath,
  parentPath,
} from '../../../common/knowledge-path'
import type { ConflictResolution, KnowledgeTreeNode } from '../../../common/knowledge-records'
import type { Track } from '../../../common/usage-events'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { describeSaveFailure } from '../../viewers/editing/save-failure'
import { saveAllFiles, settleFiles } from '../../viewers/editing/unsaved-files'
import { useWorkspaceStore } from '../../workspace-store'
import { findNodeById } from '../tree-lookups'
import { checkName, finalName, type NamedEntry } from './names'
import { isLocked, lastSegment, type NodeKind } from './rows'
import { treeApi } from './tree-api'
import type { TreeState } from './use-tree-state'

const t = text('workspace')

type CreationSource = 'toolbar' | 'context_menu'

interface Move {
  node: KnowledgeTreeNode
  folderId: KnowledgePath
}

interface Dependencies {
  brandId: string
  nodes: KnowledgeTreeNode[]
  tree: TreeState
  reload(): Promise<void>
}

export const openDocument = (id: KnowledgePath) =>
  useWorkspaceStore.setState({ searchHistoryActive: false, knowledgeItemId: id, knowledgeViewMode: 'editor' })

/** Creates, renames, moves and deletes through the main process. The tree is reloaded from disk afterwards. */
export function useTreeOperations({ brandId, nodes, tree, reload }: Dependencies) {
  const [source, setSource] = useState<CreationSource>('context_menu')
  const [conflict, setConflict] = useState<Move>()
  const [folderToDelete, setFolderToDelete] = useState<KnowledgePath>()

  const track: Track = (event, properties) => tracker.track(event, { brand_id: brandId, ...properties })

  /** Runs an operation and records its outcome. Returns the status, which is "success" unless the work names one. */
  async function attempt(
    event: Parameters<Track>[0],
    properties: Parameters<Track>[1],
    failureText: string,
    work: () => Promise<'conflict' | void>,
  ) {
    try {
      const status = (await work()) ?? 'success'
      track(event, { ...properties, status })
      return status
    } catch (error) {
      console.error(`[KnowledgeList] ${event} failed:`, error)
      track(event, { ...properties, status: 'failure', error_message: errorMessage(error) })
      toast.error(failureText, { description: describeSaveFailure(error) })
      return 'failure'
    }
  }

  /** Until the tree is reloaded, its rows open documents by their old paths. */
  async function reloadMoved(from: KnowledgePath, to: KnowledgePath) {
    await reload()
    const { knowledgeItemId: id, knowledgeViewMode } = useWorkspaceStore.getState()
    if (!id || knowledgeViewMode !== 'editor' || !isBrandOpen(brandId)) return
    if (id === from || isBelow(id, from)) openDocument(movedPath(id, from, to))
  }

  const create = (kind: NodeKind, id: KnowledgePath) =>
    attempt('workspace_knowledge_create', { kind, source }, t('knowledge.list.createFailed'), async () => {
      await treeApi.create(brandId, kind, id)
      await reload()
      if (kind === 'dir') tree.select(id)
      else if (isBrandOpen(brandId)) openDocument(id)
    })

  const rename = (node: KnowledgeTreeNode, id: KnowledgePath) =>
    attempt(
      'workspace_knowledge_rename',
      { kind: node.kind, old_path: node.path, new_path: id },
      t('knowledge.list.renameFailed'),
      async () => {
        await settleFiles()
        await treeApi.rename(brandId, node, lastSegment(id))
        if (tree.openIds.has(node.id)) tree.open(id)
        tree.select(id)
        await reloadMoved(node.id, id)
      },
    )

  async function submitName(entry: NamedEntry, typed: string) {
    const { kind, parentId, node } = entry
    if (!typed) return node ? undefined : track('workspace_knowledge_create_cancel', { kind })
    const id = childPath(parentId, finalName(entry, typed))
    if (id === node?.id) return
    const siblings = parentId === KNOWLEDGE_ROOT ? nodes : (findNodeById(nodes, parentId)?.children ?? [])
    const warning = checkName(entry, typed, siblings)
    if (warning) toast.warning(warning)
    else if ((await (node ? rename(node, id) : create(kind, id))) === 'success') return
    await reload()
  }

  async function move({ node, folderId }: Move) {
    if (isLocked(node)) return void toast.warning(t('knowledge.list.systemItemCannotMove'))
    if (folderId === parentPath(node.id)) return
    if (folderId !== KNOWLEDGE_ROOT && findNodeById(nodes, folderId)?.kind !== 'dir')
      return void toast.warning(t('knowledge.list.moveToFolderOnly'))
    const status = await attempt(
      'workspace_knowledge_move',
      { kind: node.kind, source_path: node.path, target_dir_path: folderId },
      t('knowledge.list.moveFailed'),
      async () => {
        await settleFiles()
        return (await treeApi.move(brandId, node, folderId)).conflict && 'conflict'
      },
    )
    if (status === 'conflict') return setConflict({ node, folderId })
    if (status !== 'success') return reload()
    const id = childPath(folderId, node.name)
    tree.select(id)
    await reloadMoved(node.id, id)
  }

  const resolving = useMutation({
    mutationFn: ({ node, folderId, resolution }: Move & { resolution: ConflictResolution }) =>
      attempt(
        'workspace_knowledge_resolve_conflict',
        { type: node.kind === 'dir' ? 'moveDirectory' : 'moveItem', resolution },
        t('knowledge.list.conflictResolveFailed'),
        async () => {
          await treeApi.move(brandId, node, folderId, resolution)
          setConflict(undefined)
          if (resolution !== 'cancel' && folderId !== KNOWLEDGE_ROOT) tree.open(folderId)
          void reload()
        },
      ),
  })

  const deleting = useMutation({
    mutationFn: (path: KnowledgePath) =>
      attempt(
        'workspace_knowledge_delete',
        { kind: 'dir', path },
        t('knowledge.list.deleteFolderFailed'),
        async () => {
          await saveAllFiles()
          await treeApi.deleteFolder(brandId, path)
          setFolderToDelete(undefined)
          void reload()
        },
      ),
  })

  return {
    track,
    move,
    startCreating(kind: NodeKind, parentId: KnowledgePath, from: CreationSource) {
      setSource(from)
      tree.startNaming({ kind, parentId })
    },
    startRenaming: (node: KnowledgeTreeNode) =>
      tree.startNaming({ kind: node.kind, parentId: parentPath(node.id), node }),
    /** An empty name cancels. */
    finishNaming(name: string) {
      tree.endNaming()
      if (tree.namedEntry) void submitName(tree.namedEntry, name.trim())
    },
    askToDeleteFolder: setFolderToDelete,

    conflictDialog: {
      open: !!conflict,
      isResolvingConflict: resolving.isPending,
      onResolve: (resolution: ConflictResolution) =>
        conflict && resolving.mutate({ ...conflict, resolution }),
      onClose: () => setConflict(undefined),
    },
    deleteFolderDialog: {
      path: folderToDelete,
      isDeleting: deleting.isPending,
      onConfirm: () => folderToDelete && deleting.mutate(folderToDelete),
      onCancel() {
        track('workspace_knowledge_delete', { kind: 'dir', path: folderToDelete, status: 'cancel' })
        setFolderToDelete(undefined)
      },
    },
  }
}

/** The current knowledge path is shared by all brands, so a late reply must not set it under another one. */
function isBrandOpen(brandId: string) {
  return useWorkspaceStore.getState().currentBrand?.id === brandId
}
