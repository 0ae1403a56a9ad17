import {
  CopyMinus,
  FilePlus,
  FileText,
  FolderOpen,
  FolderPlus,
  RefreshCw,
  Search,
  Upload,
} from 'lucide-react'
import { memo, useEffect, useEffectEvent, useRef, useState } from 'react'
import { toast } from 'sonner'
import type { KnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeItem, KnowledgeTreeNode } from '../../../common/knowledge-records'
import { IconButton } from '../../kit/icon-button'
import { PanelHeader } from '../../kit/panel-header'
import { EmptyState, ErrorState, Waiting } from '../../kit/placeholders'
import { openPublishFlow } from '../../publishing/publish-flow-store'
import { saveAllFiles } from '../../viewers/editing/unsaved-files'
import { useWorkspaceStore } from '../../workspace-store'
import { useKnowledgeTree } from '../use-knowledge-tree'
import { addToChat } from './add-to-chat'
import { KnowledgeListContextMenu, type MenuState } from './context-menu'
import { ConflictResolutionDialog, DeleteFolderDialog } from './dialogs'
import { folderIdOf } from './rows'
import { TreeView } from './tree-view'
import { LOAD_FAILED, useReindexing } from './use-reindexing'
import { openDocument, useTreeOperations } from './use-tree-operations'
import { useTreeState } from './use-tree-state'

interface KnowledgeListProps {
  brandId: string
  /** Every change reloads the tree. */
  refreshTrigger: number
  onImport(folderId: KnowledgePath): void
  onRequestDelete(item: KnowledgeTreeItem): void
}

/** The brand's knowledge folder as a tree, with the operations on its files and folders. */
export const KnowledgeList = memo(function KnowledgeList({
  brandId,
  refreshTrigger,
  onImport,
  onRequestDelete,
}: KnowledgeListProps) {
  const { tree: nodes, isLoading, error, refresh: reload } = useKnowledgeTree({ brandId })
  const tree = useTreeState(nodes)
  const { track, ...operations } = useTreeOperations({ brandId, nodes, tree, reload })
  const { isReindexing, reindex } = useReindexing(brandId, reload)
  const [menu, setMenu] = useState<MenuState>()

  const reloadOnRequest = useEffectEvent(reload)
  useEffect(() => {
    if (refreshTrigger) void reloadOnRequest()
  }, [refreshTrigger])

  const treeElement = useRef<HTMLDivElement>(null)
  const focusTree = () => treeElement.current?.focus({ preventScroll: true })
  const isShown = useWorkspaceStore(store => store.knowledgeViewMode === 'list')
  // The document or the search takes the focus with it when it closes.
  const wasShown = useRef(isShown)
  useEffect(() => {
    if (isShown && !wasShown.current && document.activeElement === document.body) treeElement.current?.focus()
    wasShown.current = isShown
  }, [isShown])

  const currentFolderId = () => folderIdOf(tree.selectedNodes()[0])

  function activate({ id, kind, path, item }: KnowledgeTreeNode) {
    if (kind === 'dir') return tree.toggle(id)
    track('workspace_knowledge_item_click', { item_id: id, item_type: item?.item_type, file_path: path })
    openDocument(id)
  }

  const askToDelete = (node: KnowledgeTreeNode) =>
    node.item ? onRequestDelete(node.item) : operations.askToDeleteFolder(node.path)

  function clearSelection() {
    tree.clearSelection()
    useWorkspaceStore.setState({ knowledgeItemId: null })
  }

  function collapseAll() {
    track('workspace_knowledge_collapse_all')
    tree.closeAll()
  }

  function openSearch() {
    track('workspace_knowledge_search_open')
    useWorkspaceStore.setState({ knowledgeViewMode: 'search' })
  }

  function renderBody() {
    if (tree.namedEntry || (nodes.length && !error))
      return (
        <TreeView
          ref={treeElement}
          tree={tree}
          menuNodeId={menu?.node?.id}
          onMenu={setMenu}
          onActivate={activate}
          onRename={operations.startRenaming}
          onDelete={askToDelete}
          onMove={(node, folderId) => operations.move({ node, folderId })}
          onFinishNaming={operations.finishNaming}
          onClearSelection={clearSelection}
        />
      )
    if (isLoading) return <Waiting text="正在加载文件目录树..." />
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: the header has the menu's actions as buttons
      <div
        className="grid flex-1 place-items-center"
        onContextMenu={({ clientX: x, clientY: y }) => error || setMenu({ x, y })}
      >
        {error ? (
          <ErrorState title={LOAD_FAILED} retryLabel="重试" onRetry={reload} />
        ) : (
          <EmptyState icon={<FolderOpen />} title="目录为空" hint="点击右上角导入物理文件或创建新文档" />
        )}
      </div>
    )
  }

  /** The flow reads the file, so the last edit must be in it. */
  async function publish({ id }: KnowledgeTreeNode) {
    const [unsaved] = await saveAllFiles()
    if (unsaved) toast.error('无法发布', { description: `「${unsaved.fileName}」的修改还没有保存` })
    else openPublishFlow({ knowledgeFile: { brandId, filePath: id } })
  }

  function renderMenu(menu: MenuState) {
    const selected = tree.selectedNodes()
    const forChat = selected.length > 1 ? selected : menu.node && [menu.node]
    return (
      <KnowledgeListContextMenu
        menuState={menu}
        onClose={() => setMenu(undefined)}
        restoreFocus={focusTree}
        onCreate={kind => operations.startCreating(kind, folderIdOf(menu.node), 'context_menu')}
        onAddToChat={forChat && (() => addToChat(forChat, { brandId, nodes, reload }))}
        onPublish={publish}
        onRename={operations.startRenaming}
        onDelete={askToDelete}
      />
    )
  }

  const buttons = [
    {
      label: '新建文档',
      Icon: FilePlus,
      onClick: () => operations.startCreating('file', currentFolderId(), 'toolbar'),
    },
    {
      label: '新建文件夹',
      Icon: FolderPlus,
      onClick: () => operations.startCreating('dir', currentFolderId(), 'toolbar'),
    },
    { label: '全部折叠', Icon: CopyMinus, onClick: collapseAll },
    { label: '刷新目录树与索引', Icon: RefreshCw, onClick: reindex, busy: isReindexing },
    { label: '上传文件', Icon: Upload, onClick: () => onImport(currentFolderId()) },
    { label: '搜索', Icon: Search, onClick: openSearch },
  ]

  return (
    <div className="flex h-full flex-col">
      <PanelHeader
        className="pr-(--page-inset,--spacing(2))"
        icon={<FileText />}
        title="文档目录"
        actions={buttons.map(({ Icon, ...button }) => (
          <IconButton key={button.label} side="bottom" className="[&_svg]:size-4!" {...button}>
            <Icon />
          </IconButton>
        ))}
      />
      {renderBody()}
      {menu && renderMenu(menu)}
      <ConflictResolutionDialog {...operations.conflictDialog} />
      <DeleteFolderDialog {...operations.deleteFolderDialog} />
    </div>
  )
})
