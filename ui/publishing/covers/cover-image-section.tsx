import { CircleHelp, Plus, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button } from '../../kit/button'
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover'
import { Spinner } from '../../kit/spinner'
import { text } from '../../texts'
import { IMAGE_VALIDATION } from './cover-pictures'
import { ImageCropDialog } from './image-crop-dialog'
import { ImagePreviewDialog } from './image-preview-dialog'
import type { CoverImages } from './use-cover-images'

const t = text('workspace')

export function CoverImageSection({ images, disabled }: { images: CoverImages; disabled: boolean }) {
  const { covers, cropping, track } = images
  const chooser = useRef<HTMLInputElement>(null)
  const [previewIndex, setPreviewIndex] = useState<number>()

  return (
    <section className="mb-5">
      <div className="flex items-center gap-0.5">
        <h3 className="text-body font-semibold">{t('knowledge.editor.publishCoverTitle')}</h3>
        <Popover>
          <PopoverTrigger
            render={
              <Button variant="ghost" size="icon-xs" aria-label="封面图说明">
                <CircleHelp className="size-3.5" />
              </Button>
            }
          />
          <PopoverContent className="max-w-72">{t('knowledge.editor.publishCoverHint')}</PopoverContent>
        </Popover>
      </div>
      <div className="my-2 flex gap-2">
        {covers.map((cover, index) => (
          <div key={cover.id} className="group relative h-16 w-24">
            <button
              type="button"
              className="size-full cursor-zoom-in overflow-hidden rounded-control border border-border"
              onClick={() => {
                track('preview')
                setPreviewIndex(index)
              }}
            >
              <img
                src={cover.dataUri}
                alt={`封面 ${index + 1}`}
                decoding="async"
                className="size-full object-cover"
              />
            </button>
            <span className="pointer-events-none absolute bottom-1 left-1 flex size-4 items-center justify-center rounded-[4px] bg-black/60 text-[11px] text-white">
              {index + 1}
            </span>
            <button
              type="button"
              aria-label={`删除封面 ${index + 1}`}
              hidden={disabled}
              className="absolute top-1 right-1 flex size-5 items-center justify-center rounded-full bg-black/60 text-white opacity-0 transition-opacity group-hover:opacity-100 hover:bg-black/80 focus-visible:opacity-100"
              onClick={() => images.remove(cover)}
            >
              <X className="size-3" />
            </button>
          </div>
        ))}
        {covers.length < IMAGE_VALIDATION.maxCovers && (
          <button
            type="button"
            disabled={disabled || images.isBusy}
            className="flex h-16 w-24 flex-col items-center justify-center gap-0.5 rounded-control border border-dashed border-border-strong text-caption text-muted-foreground transition-colors enabled:hover:border-primary enabled:hover:text-primary disabled:opacity-40"
            onClick={() => {
              track('upload_click')
              chooser.current?.click()
            }}
          >
            {images.isBusy ? <Spinner className="size-4" /> : <Plus className="size-4" />}
            {t('knowledge.editor.publishImageUpload')}
          </button>
        )}
      </div>
      <p className="text-caption text-muted-foreground">{t('knowledge.editor.publishImageFormatHint')}</p>
      <input
        ref={chooser}
        type="file"
        hidden
        multiple
        accept={IMAGE_VALIDATION.types.join()}
        onChange={({ target }) => {
          void images.pick([...(target.files ?? [])])
          // Otherwise picking the same file again would raise no event.
          target.value = ''
        }}
      />
      {cropping && (
        <ImageCropDialog
          picture={cropping}
          isSaving={images.isSaving}
          onConfirm={images.confirmCrop}
          onClose={images.cancelCrop}
        />
      )}
      {previewIndex !== undefined && (
        <ImagePreviewDialog
          images={covers}
          currentIndex={previewIndex}
          onShow={setPreviewIndex}
          onClose={() => setPreviewIndex(undefined)}
        />
      )}
    </section>
  )
}
