import { ChevronLeft, ChevronRight } from 'lucide-react'
import { Dialog, DialogClose, DialogContent, DialogHeader, DialogTitle } from '../../kit/dialog'
import { IconButton } from '../../kit/icon-button'
import { text } from '../../texts'
import type { Cover } from './cover-cache'

const t = text('workspace')

export function ImagePreviewDialog({
  images,
  currentIndex,
  onShow,
  onClose,
}: {
  images: Cover[]
  currentIndex: number
  onShow(index: number): void
  onClose(): void
}) {
  const hasSeveral = images.length > 1
  const step = (by: number) => () => onShow((currentIndex + by + images.length) % images.length)
  return (
    <Dialog open onClose={onClose} zIndex="z-[60]" className="max-w-200">
      <DialogHeader>
        <DialogTitle className="text-heading">{t('knowledge.editor.publishImagePreview')}</DialogTitle>
        <DialogClose />
      </DialogHeader>
      <DialogContent>
        <div className="flex items-center justify-center gap-3">
          {hasSeveral && (
            <IconButton label="上一张" variant="outline" size="icon" onClick={step(-1)}>
              <ChevronLeft />
            </IconButton>
          )}
          <img
            src={images[currentIndex]?.dataUri}
            alt={`封面 ${currentIndex + 1}`}
            className="max-h-[min(80vh,100vh-170px)] min-w-0 rounded-control object-contain"
          />
          {hasSeveral && (
            <IconButton label="下一张" variant="outline" size="icon" data-autofocus onClick={step(1)}>
              <ChevronRight />
            </IconButton>
          )}
        </div>
        {hasSeveral && (
          <p className="mt-3 text-center text-caption text-muted-foreground">
            {currentIndex + 1} / {images.length}
          </p>
        )}
      </DialogContent>
    </Dialog>
  )
}
