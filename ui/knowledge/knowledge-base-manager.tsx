import { FileText } from 'lucide-react'
import { useCallback, useMemo, useState } from 'react'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath } from '../../common/knowledge-path'
import { cn } from '../kit/cn'
import { EmptyState } from '../kit/placeholders'
import { text } from '../texts'
import { useTrackScreen } from '../usage/use-track-screen'
import { saveAllFiles } from '../viewers/editing/unsaved-files'
import { useWorkspaceStore } from '../workspace-store'
import { DeleteFileDialog, deleteFile } from './delete-file-dialog'
import { ImportDialog } from './import/import-dialog'
import { type DocumentItem, itemOfPath } from './item-of-path'
import { loadContent, saveContent } from './pane/document-files'
import { KnowledgeEditor } from './pane/knowledge-editor'
import { KnowledgeSearchPanel } from './search/knowledge-search-panel'
import { KnowledgeList } from './tree/knowledge-list'

const t = text('workspace')

const DEFAULT_IMPORT_DIR = childPath(KNOWLEDGE_ROOT, 'materials')

const showList = () => useWorkspaceStore.setState({ knowledgeViewMode: 'list' })

/** An import goes on without its dialog. What the user has opened meanwhile stays. */
const showFromList = (knowledgeViewMode: 'list' | 'editor', path: KnowledgePath) =>
  useWorkspaceStore.setState(store =>
    store.knowledgeViewMode === 'list'
      ? {
          knowledgeViewMode,
          knowledgeItemId: path,
          knowledgeNavigationNonce: store.knowledgeNavigationNonce + 1,
          searchHistoryActive: false,
        }
      : store,
  )

const leaveDocument = () =>
  useWorkspaceStore.setState(store => ({ knowledgeViewMode: store.searchHistoryActive ? 'search' : 'list' }))

/** The knowledge tab. It shows the tree, the open document or the search. */
export function KnowledgeBaseManager({ brandId }: { brandId: string }) {
  useTrackScreen('workspace_tab_knowledge')
  const mode = useWorkspaceStore(store => store.knowledgeViewMode)
  const path = useWorkspaceStore(store => store.knowledgeItemId)
  const item = useMemo(() => (path ? itemOfPath(brandId, path) : undefined), [brandId, path])

  const [refreshTrigger, setRefreshTrigger] = useState(0)
  const refreshList = () => setRefreshTrigger(count => count + 1)

  const [importState, setImportState] = useState({ open: false, targetDirPath: DEFAULT_IMPORT_DIR })
  const setImportOpen = (open: boolean) => setImportState(state => ({ ...state, open }))
  const openImport = useCallback(
    (folder: KnowledgePath) =>
      setImportState({ open: true, targetDirPath: folder === KNOWLEDGE_ROOT ? DEFAULT_IMPORT_DIR : folder }),
    [],
  )

  const [itemToDelete, setItemToDelete] = useState<DocumentItem>()
  async function deleteFromTree(item: DocumentItem) {
    await saveAllFiles()
    await deleteFile(item).then(refreshList, () => {})
    setItemToDelete(undefined)
  }

  function showImported({ id }: { id: KnowledgePath }) {
    setImportOpen(false)
    refreshList()
    showFromList('editor', id)
  }

  function showImportFolder(dir: KnowledgePath) {
    refreshList()
    showFromList('list', dir)
  }

  return (
    <div className="relative h-full overflow-hidden">
      {/* The hidden tree keeps its size, and with it its open folders and scroll position. */}
      <div inert={mode !== 'list'} className={cn('absolute inset-0', mode !== 'list' && 'invisible')}>
        <KnowledgeList
          brandId={brandId}
          refreshTrigger={refreshTrigger}
          onImport={openImport}
          onRequestDelete={setItemToDelete}
        />
      </div>
      {mode === 'search' && <KnowledgeSearchPanel brandId={brandId} onBack={showList} />}
      <ImportDialog
        brandId={brandId}
        {...importState}
        onOpenChange={setImportOpen}
        onImportComplete={showImported}
        onBatchImportComplete={showImportFolder}
      />

      {mode === 'editor' && item && (
        <KnowledgeEditor
          key={item.id}
          item={item}
          loadContent={loadContent}
          saveContent={saveContent}
          onBack={leaveDocument}
          onDeleted={() => {
            refreshList()
            leaveDocument()
          }}
        />
      )}
      {mode === 'editor' && !item && (
        <EmptyState className="h-full" icon={<FileText />} title={t('knowledge.editor.placeholder')} />
      )}
      <DeleteFileDialog
        item={itemToDelete}
        onConfirm={deleteFromTree}
        onCancel={() => setItemToDelete(undefined)}
      />
    </div>
  )
}
