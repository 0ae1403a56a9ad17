import { Upload } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { getDisplayPath } from '../../../common/knowledge'
import type { KnowledgePath } from '../../../common/knowledge-path'
import { Button } from '../../kit/button'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../kit/dialog'
import { Tab, TabPanel, Tabs, TabsList } from '../../kit/tabs'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useTrackScreen } from '../../usage/use-track-screen'
import { FileTab } from './file-tab'
import { tellOutcome } from './import-notices'
import { UrlTab } from './url-tab'
import { type BatchOutcome, measure, useFileImport } from './use-file-import'
import { useUrlImport } from './use-url-import'

const t = text('workspace')

interface ImportDialogProps {
  brandId: string
  open: boolean
  onOpenChange(open: boolean): void
  targetDirPath: KnowledgePath
  /** Exactly one document was imported. */
  onImportComplete(item: { id: KnowledgePath }): void
  /** A batch ended in any other way. */
  onBatchImportComplete(targetDirPath: KnowledgePath): void
}

/** Imports local files or a web page into a folder. Every opening starts empty, on the tab that was used last. */
export function ImportDialog({ onBatchImportComplete, ...props }: ImportDialogProps) {
  const { open, brandId, targetDirPath, onImportComplete } = props
  useTrackScreen('workspace_knowledge_import_dialog', { active: open, brandId, isModal: true })
  const [tab, setTab] = useState('file')
  const [opening, setOpening] = useState({ open, count: 0 })
  if (open !== opening.open) setOpening({ open, count: opening.count + Number(open) })

  // A batch keeps running when its dialog is closed or the knowledge tab is left.
  const latestOpening = useRef<typeof opening>(undefined)
  useEffect(() => {
    latestOpening.current = opening
    return () => {
      latestOpening.current = undefined
    }
  }, [opening])

  function onBatchEnd({ documentId, ...outcome }: BatchOutcome) {
    const latest = latestOpening.current
    if (latest !== opening) tellOutcome(outcome)
    // Another brand may be open by now, or the user may have started the next import.
    if (!latest || (latest.open && latest !== opening)) return
    if (documentId) onImportComplete({ id: documentId })
    else onBatchImportComplete(targetDirPath)
  }

  return <ImportForm key={opening.count} {...props} tab={tab} onTabChange={setTab} onBatchEnd={onBatchEnd} />
}

function ImportForm({
  brandId,
  open,
  onOpenChange,
  targetDirPath,
  onImportComplete,
  onBatchEnd,
  tab,
  onTabChange,
}: Omit<ImportDialogProps, 'onBatchImportComplete'> & {
  onBatchEnd(outcome: BatchOutcome): void
  tab: string
  onTabChange(tab: string): void
}) {
  const descriptionId = useId()
  const urlField = useRef<HTMLInputElement>(null)
  const files = useFileImport(brandId, targetDirPath, onBatchEnd)
  const page = useUrlImport({ brandId, targetDirPath, open, onImported: onImportComplete })
  const isBusy = files.isImporting || page.state === 'uploading'
  const hasFilesToImport = tab === 'file' && files.rows.length > 0 && !files.summary

  function close() {
    const trackCancel = (input: object) =>
      tracker.track('workspace_knowledge_import_cancel', { brand_id: brandId, ...input })
    if (hasFilesToImport) trackCancel({ import_type: 'file', ...measure(files.rows) })
    if (tab === 'url' && page.url.trim() && page.state !== 'success')
      trackCancel({ import_type: 'url', url: page.url.trim() })
    onOpenChange(false)
  }

  return (
    <Dialog
      open={open}
      onClose={close}
      // A batch that has started goes on without the dialog.
      closeOnEscape={files.isImporting || !!files.summary || undefined}
      aria-describedby={descriptionId}
    >
      <DialogHeader>
        <DialogTitle className="flex items-center gap-2">
          <Upload aria-hidden className="size-5 text-muted-foreground" />
          {t('knowledge.import.title')}
        </DialogTitle>
        <DialogDescription id={descriptionId} className="mt-1">
          上传品牌原始物料，为 AI 洞察和任务执行提供支撑信源
        </DialogDescription>
        <DialogClose disabled={isBusy} />
      </DialogHeader>
      <DialogContent className="pt-3">
        <Tabs value={tab} onValueChange={onTabChange}>
          <TabsList className="mb-4">
            <Tab value="file">{t('knowledge.import.fileTab')}</Tab>
            <Tab
              value="url"
              // The arrow keys select the tab too, but leave the focus on it.
              onClick={() => urlField.current?.focus()}
            >
              {t('knowledge.import.urlTab')}
            </Tab>
          </TabsList>
          <TabPanel value="file" tabIndex={-1} className="min-h-40">
            <FileTab files={files} />
          </TabPanel>
          <TabPanel value="url" tabIndex={-1} className="min-h-40">
            <UrlTab page={page} ref={urlField} />
          </TabPanel>
        </Tabs>
      </DialogContent>
      <DialogFooter>
        <p className="mr-auto truncate text-caption text-muted-foreground">
          导入到：{getDisplayPath(targetDirPath)}
        </p>
        <Button variant="outline" disabled={files.isImporting} onClick={close}>
          {t(files.summary ? 'knowledge.import.batch.close' : 'knowledge.editor.cancel')}
        </Button>
        {hasFilesToImport && (
          <Button busy={files.isImporting} onClick={files.start}>
            {t(files.isImporting ? 'knowledge.import.batch.importing' : 'knowledge.import.batch.start')}
          </Button>
        )}
      </DialogFooter>
    </Dialog>
  )
}
