import { Plus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { PublishRecord } from '../../../common/publish-records'
import { ListPagination, Rows } from '../../insights/lists'
import { leaveMissingPage } from '../../insights/use-section'
import { InsightEmptyState } from '../../insights/widgets'
import { useKeptText } from '../../kept-edits'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import { ErrorState } from '../../kit/placeholders'
import { text } from '../../texts'
import type { PublishTrackingNav } from '../../workspace-store'
import { AddLinkForm } from './link-forms'
import { ListHeader } from './list-header'
import { recordActions } from './record-actions'
import { RecordRow } from './record-row'
import { type RecordScope, usePublishRecords } from './use-publish-records'
import { useRecordQuery } from './use-record-query'

const t = text('workspace')

const PAGE_SIZE_WITHOUT_PAGER = 100

interface PublishRecordListProps extends RecordScope {
  showHeader?: boolean
  showSearch?: boolean
  showSourceFilter?: boolean
  /** Whether the empty list offers to add a link. */
  showAddEntry?: boolean
  pageSize?: number
  disablePagination?: boolean
  navigationPayload?: PublishTrackingNav | null
  onNavigationConsumed?(): void
  onRecordChange?(): void
}

/** A brand's published articles and paid placements, with their status and citation figures. */
export function PublishRecordList({
  showHeader = true,
  showSearch = false,
  showSourceFilter = false,
  showAddEntry = true,
  pageSize = 10,
  disablePagination = false,
  navigationPayload,
  onNavigationConsumed,
  onRecordChange,
  ...scope
}: PublishRecordListProps) {
  const controls = useRecordQuery(navigationPayload, onNavigationConsumed)
  const rowsPerPage = disablePagination ? PAGE_SIZE_WITHOUT_PAGER : pageSize
  const { data, loading, reload } = usePublishRecords(scope, controls, rowsPerPage, onRecordChange)
  const actions = recordActions({
    brandId: scope.brandId,
    publisher: scope.publisher,
    reload,
    onRecordChange,
  })
  const { items = [], total = 0 } = data ?? {}
  if (data && !loading) leaveMissingPage(controls.query.page, total, rowsPerPage, controls.showPage)

  // The list stands far down its page. A highlighted row scrolls itself into view; otherwise the list does.
  const list = useRef<HTMLDivElement>(null)
  const revealedFor = useRef<PublishTrackingNav>(undefined)
  const { navigation } = controls
  useEffect(() => {
    if (loading || !navigation || navigation.highlightRecordId || revealedFor.current === navigation) return
    revealedFor.current = navigation
    list.current?.scrollIntoView({ block: 'start' })
  }, [loading, navigation])

  const [isAdding, setIsAdding] = useState(false)
  const [newLink, setNewLink] = useKeptText(`${scope.brandId}.new_link`)
  function setAdding(isAdding: boolean) {
    setIsAdding(isAdding)
    if (!isAdding) setNewLink('')
  }
  const [editedId, setEditedId] = useState<string>()
  const [toDelete, setToDelete] = useState<PublishRecord>()

  const addButton = showAddEntry && controls.query.source !== 'toumei' && (
    <Button variant="outline" size="sm" onClick={() => setAdding(true)}>
      <Plus />
      {t('pi.publishTracking.add')}
    </Button>
  )
  const empty = data ? (
    !isAdding && (
      <InsightEmptyState className="py-6" title={t('pi.publishTracking.empty')} action={addButton} />
    )
  ) : (
    <ErrorState title="发布内容加载失败" onRetry={reload} />
  )

  return (
    <div ref={list} className="@container scroll-mt-4">
      {showHeader && (
        <ListHeader
          controls={controls}
          showSearch={showSearch}
          showSourceFilter={showSourceFilter}
          showSort={items.length > 0}
          isAdding={isAdding}
          onAddingChange={setAdding}
        />
      )}
      {isAdding && (
        <AddLinkForm
          typed={newLink}
          onType={setNewLink}
          onAdd={actions.add}
          onClose={() => setAdding(false)}
        />
      )}
      <div className={cn(items.length > 0 && 'border-t border-border')}>
        <Rows loading={loading} empty={empty}>
          {items.map(record => (
            <RecordRow
              key={record.id}
              record={record}
              actions={actions}
              isEditing={record.id === editedId}
              onEditingChange={isEditing =>
                setEditedId(id => (isEditing ? record.id : id === record.id ? undefined : id))
              }
              onDelete={() => setToDelete(record)}
              isHighlighted={!loading && record.id === controls.highlightId}
              onHighlightEnd={controls.endHighlight}
            />
          ))}
        </Rows>
      </div>
      {!disablePagination && (
        <ListPagination
          current={controls.query.page}
          total={total}
          pageSize={pageSize}
          onChange={page => {
            actions.trackPageChange(page, pageSize, total)
            controls.showPage(page)
          }}
        />
      )}
      {toDelete && (
        <DeleteDialog onDelete={() => actions.remove(toDelete)} onClose={() => setToDelete(undefined)} />
      )}
    </div>
  )
}

function DeleteDialog({ onDelete, onClose }: { onDelete(): Promise<boolean>; onClose(): void }) {
  const [state, setState] = useState<'asking' | 'deleting' | 'failed'>('asking')
  return (
    <ConfirmDialog
      open
      variant="destructive"
      title={t('pi.publishTracking.deleteTitle')}
      description={t('pi.publishTracking.deleteConfirm')}
      confirmLabel={t('pi.publishTracking.delete')}
      loading={state === 'deleting'}
      error={state === 'failed' ? '删除发布链接失败，请稍后重试' : undefined}
      onCancel={onClose}
      onConfirm={async () => {
        setState('deleting')
        if (await onDelete()) onClose()
        else setState('failed')
      }}
    />
  )
}
