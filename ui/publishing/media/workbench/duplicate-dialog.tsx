import { TriangleAlert } from 'lucide-react'
import type { MediaDuplicate } from '../../../../common/publish-records'
import { Button } from '../../../kit/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../kit/dialog'
import { language, text } from '../../../texts'

const t = text('workspace')

const timeFormat = new Intl.DateTimeFormat(language, {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
})

const formatTime = (time: string) =>
  Number.isNaN(Date.parse(time)) ? time || '-' : timeFormat.format(new Date(time))

/** Warns about chosen media that have already carried the article. */
export const PublishDuplicateConfirmDialog = ({
  duplicates,
  onClose,
  onConfirm,
}: {
  duplicates: MediaDuplicate[]
  onClose(): void
  onConfirm(): void
}) => (
  <Dialog open onClose={onClose} zIndex="z-[60]">
    <DialogHeader className="flex items-center gap-2">
      <TriangleAlert className="size-5 text-warning" />
      <DialogTitle>{t('mediaDelivery.duplicate.title')}</DialogTitle>
    </DialogHeader>
    <DialogContent className="pt-2">
      <DialogDescription>{t('mediaDelivery.duplicate.desc', { count: duplicates.length })}</DialogDescription>
      <ul className="my-3 max-h-50 divide-y divide-border overflow-y-auto border-y border-border">
        {duplicates.map(({ mediaCode, mediaName, lastPublishedAt, publishCount }) => (
          <li key={mediaCode} className="flex h-10 items-center justify-between gap-4">
            <span className="truncate text-body">{mediaName}</span>
            <span className="shrink-0 text-caption text-muted-foreground">
              上次: {formatTime(lastPublishedAt)}（共 {publishCount} 次）
            </span>
          </li>
        ))}
      </ul>
      <p className="text-body-sm text-secondary-foreground">{t('mediaDelivery.duplicate.warningTip')}</p>
    </DialogContent>
    <DialogFooter>
      <Button variant="outline" onClick={onClose}>
        {t('mediaDelivery.duplicate.cancelBtn')}
      </Button>
      <Button onClick={onConfirm}>{t('mediaDelivery.duplicate.confirmBtn')}</Button>
    </DialogFooter>
  </Dialog>
)
