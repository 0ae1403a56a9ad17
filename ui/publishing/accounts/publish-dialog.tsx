import { Send, Settings, X } from 'lucide-react'
import { useState } from 'react'
import { getDisplayPath } from '../../../common/knowledge'
import type { PublishPlatformMeta } from '../../../common/platform-publish'
import { desktopAPI } from '../../bridge'
import { Button } from '../../kit/button'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../kit/dialog'
import { IconButton } from '../../kit/icon-button'
import { EmptyState, Waiting } from '../../kit/placeholders'
import { text } from '../../texts'
import { CoverImageSection } from '../covers/cover-image-section'
import { useCoverImages } from '../covers/use-cover-images'
import type { PublishKnowledgeFile } from '../prepare-article'
import { PublishRecordsDialog } from '../records/publish-records-dialog'
import { BatchFooter, SelectAllToggle } from './batch-footer'
import { PlatformCard } from './platform-card'
import { PublishConfirmDialog, type PublishTarget } from './publish-confirm-dialog'
import { trackPublishing } from './track-publishing'
import { useBatchMode } from './use-batch-mode'
import { useHiddenPlatforms } from './use-hidden-platforms'
import { usePlatformLogins } from './use-platform-logins'
import { usePlatformRows } from './use-platform-rows'
import { usePublishExecution } from './use-publish-execution'
import { useUnfinishedPosts } from './use-unfinished-posts'

const t = text('workspace', 'common')

/** Publishes a document on the user's own accounts at content platforms. */
export function PublishDialog({
  open,
  knowledgeFile: file,
  onClose,
}: {
  open: boolean
  knowledgeFile: PublishKnowledgeFile
  onClose(): void
}) {
  const { rows, isLoading, docId, recount } = usePlatformRows(file)
  const logins = usePlatformLogins(rows)
  const images = useCoverImages(file)
  const posts = useUnfinishedPosts().filter(
    post => post.brandId === file.brandId && post.filePath === file.filePath,
  )
  const running = posts.filter(post => post.isRunning).map(post => post.platformCode)
  const { targets, isPublishing, progress, publish } = usePublishExecution(file, running)
  const visibility = useHiddenPlatforms(
    file,
    rows.map(({ meta }) => meta.code),
  )
  const { editing, hidden } = visibility
  const shown = rows.filter(({ meta }) => editing || !hidden.includes(meta.code))
  const batch = useBatchMode(
    shown.flatMap(({ meta, authStatus }) =>
      authStatus === 'loggedIn' && !targets.includes(meta.code) ? meta.code : [],
    ),
  )
  const [codesToConfirm, setCodesToConfirm] = useState<string[]>()
  const [recordsOf, setRecordsOf] = useState<PublishPlatformMeta>()
  const displayPath = getDisplayPath(file.filePath)
  const track = (action: string, properties: Record<string, unknown>) =>
    trackPublishing('workspace_knowledge_editor_publish', file, action, properties)

  const targetsOf = (codes: string[]): PublishTarget[] =>
    codes.map(code => {
      const row = rows.find(({ meta }) => meta.code === code)
      return row ? { ...row.meta, account: row.authUsername } : { code, name: code }
    })

  const unconfirmedAt = (codes: string[]) =>
    posts.filter(post => !post.isRunning && codes.includes(post.platformCode))

  function requestClose() {
    logins.forgetWindows()
    if (editing) visibility.discard()
    else onClose()
  }

  async function submit(codes: string[]) {
    setCodesToConfirm(undefined)
    track('publish_submit', batch.isOn ? { platform_codes: codes } : { platform_code: codes[0] })
    // The confirmation has told the user that these may be online already.
    const ids = unconfirmedAt(codes).map(({ id }) => id)
    if (ids.length) await desktopAPI.platformPublish.forgetUnfinished({ ids })
    await publish(
      targetsOf(codes),
      images.covers.map(({ id }) => id),
    )
    batch.end()
  }

  return (
    <Dialog open={open} onClose={requestClose} className="max-w-150">
      <DialogHeader className="flex items-start gap-1 pr-4">
        <div className="min-w-0 flex-1">
          <DialogTitle data-autofocus tabIndex={-1} className="outline-none">
            {t(editing ? 'knowledge.editor.publishEditTitle' : 'knowledge.editor.publishDialogTitle')}
          </DialogTitle>
          {!editing && (
            <p
              title={displayPath}
              className="mt-1 truncate text-body-sm text-muted-foreground [text-autospace:no-autospace]"
            >
              {displayPath}
            </p>
          )}
        </div>
        {editing && (
          <Button size="sm" onClick={visibility.save}>
            {t('knowledge.editor.publishEditDone')}
          </Button>
        )}
        {!editing && rows.length > 0 && (
          <IconButton
            label={t('knowledge.editor.publishEditPlatforms')}
            onClick={() => {
              batch.end()
              visibility.startEditing()
            }}
          >
            <Settings className="size-4" />
          </IconButton>
        )}
        <IconButton label={t('close')} disabled={isPublishing} onClick={requestClose}>
          <X className="size-4" />
        </IconButton>
      </DialogHeader>

      <DialogContent>
        {editing ? (
          <SelectAllToggle className="mb-1" isAllSelected={!hidden.length} onClick={visibility.toggleAll} />
        ) : (
          <CoverImageSection images={images} disabled={isPublishing} />
        )}
        {isLoading && <Waiting className="h-31" text={t('knowledge.editor.publishLoading')} />}
        {!isLoading && !rows.length && (
          <EmptyState className="h-31" icon={<Send />} title={t('knowledge.editor.publishNoPlatforms')} />
        )}
        <ul className="flex flex-col gap-2">
          {shown.map(row => {
            const { meta } = row
            const { code } = meta
            return (
              <PlatformCard
                key={code}
                row={row}
                mode={editing ? 'edit' : batch.isOn ? 'batch' : 'plain'}
                isChecked={editing ? !hidden.includes(code) : batch.selected.includes(code)}
                isPublishing={targets.includes(code)}
                mayBePosted={unconfirmedAt([code]).length > 0}
                disabled={isPublishing}
                progress={progress[code]}
                onToggle={() => (editing ? visibility.toggle(code) : batch.toggle(code))}
                onLogin={() => {
                  track('go_to_login', { platform_code: code })
                  void logins.openLogin(meta)
                }}
                onOpenAccount={() => logins.openAccount(meta)}
                onPublish={() => setCodesToConfirm([code])}
                onShowRecords={() => setRecordsOf(meta)}
              />
            )
          })}
        </ul>
      </DialogContent>
      {!editing && (
        <BatchFooter
          batch={batch}
          isPublishing={isPublishing}
          onPublish={() => setCodesToConfirm(batch.selected)}
        />
      )}

      {codesToConfirm && (
        <PublishConfirmDialog
          file={file}
          platforms={targetsOf(codesToConfirm)}
          unconfirmed={unconfirmedAt(codesToConfirm)}
          isBatch={batch.isOn}
          onConfirm={() => submit(codesToConfirm)}
          onCancel={() => setCodesToConfirm(undefined)}
        />
      )}
      {recordsOf && (
        <PublishRecordsDialog
          open
          onOpenChange={() => setRecordsOf(undefined)}
          zIndex="z-[55]"
          brandId={file.brandId}
          docId={docId}
          publisher={recordsOf.code}
          platformName={recordsOf.name}
          onRecordChange={() => recount(recordsOf.code)}
        />
      )}
    </Dialog>
  )
}
