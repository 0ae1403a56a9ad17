import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react'
import { Button } from '../../kit/button'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../kit/dialog'
import { Waiting } from '../../kit/placeholders'
import { text } from '../../texts'
import { type CropRectangle, initialRectangle, moveRectangle, type Picture } from './cover-pictures'

const t = text('workspace')

const KEY_STEP = 0.02
const arrows: Record<string, [dx: number, dy: number] | undefined> = {
  ArrowLeft: [-KEY_STEP, 0],
  ArrowRight: [KEY_STEP, 0],
  ArrowUp: [0, -KEY_STEP],
  ArrowDown: [0, KEY_STEP],
}

interface Props {
  picture: Picture & { id: string }
  isSaving: boolean
  onConfirm(rectangle: CropRectangle): void
  onClose(): void
}

export const ImageCropDialog = (props: Props) => (
  <Dialog open onClose={props.onClose} zIndex="z-[60]" className="max-w-200">
    <DialogHeader>
      <DialogTitle>{t('knowledge.editor.publishImageCropTitle')}</DialogTitle>
    </DialogHeader>
    <Cropper key={props.picture.id} {...props} />
  </Dialog>
)

const percent = (fraction: number) => `${fraction * 100}%`

/** Dragging only moves two layers. The picture is cut and encoded once, when it is confirmed. */
function Cropper({ picture, isSaving, onConfirm, onClose }: Props) {
  const [rectangle, setRectangle] = useState(() => initialRectangle(picture))
  const [isLoaded, setIsLoaded] = useState(false)
  const { x, y, width, height } = rectangle
  const ratio = picture.width / picture.height
  const drag = useRef<{ x: number; y: number; frame: DOMRect; from: CropRectangle }>(undefined)

  function startDrag(event: PointerEvent) {
    if (event.button !== 0 || isSaving) return
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    const frame = event.currentTarget.getBoundingClientRect()
    drag.current = { x: event.clientX, y: event.clientY, frame, from: rectangle }
  }

  function followPointer({ clientX, clientY }: PointerEvent) {
    const start = drag.current
    if (!start) return
    const { frame, from } = start
    setRectangle(moveRectangle(from, (clientX - start.x) / frame.width, (clientY - start.y) / frame.height))
  }

  function followArrow(event: KeyboardEvent) {
    const step = arrows[event.key]
    if (!step || isSaving) return
    event.preventDefault()
    setRectangle(moveRectangle(rectangle, ...step))
  }

  return (
    <>
      <DialogContent className="flex items-start gap-6">
        <div className="min-w-0 flex-1">
          <div className="rounded-control bg-elevated">
            <button
              type="button"
              aria-label={t('knowledge.editor.publishImageCropHint')}
              className="relative mx-auto block cursor-grab touch-none overflow-hidden active:cursor-grabbing"
              style={{ aspectRatio: ratio, width: `min(100%, ${60 * ratio}vh)` }}
              onPointerDown={startDrag}
              onPointerMove={followPointer}
              onLostPointerCapture={() => (drag.current = undefined)}
              onKeyDown={followArrow}
            >
              <img
                src={picture.previewUri}
                alt=""
                draggable={false}
                className="absolute inset-0 size-full"
                onLoad={() => setIsLoaded(true)}
              />
              {isLoaded ? (
                <span
                  className="absolute top-0 left-0 border-2 border-white shadow-[0_0_0_600px_rgb(0_0_0/0.45)] will-change-transform"
                  style={{
                    width: percent(width),
                    height: percent(height),
                    transform: `translate(${percent(x / width)}, ${percent(y / height)})`,
                  }}
                />
              ) : (
                <Waiting text={t('knowledge.editor.publishImageLoading')} />
              )}
            </button>
          </div>
          <p className="mt-2 text-caption text-muted-foreground">
            {t('knowledge.editor.publishImageCropHint')}
          </p>
        </div>
        <div className="w-54 shrink-0">
          <h3 className="mb-2 text-body font-semibold">{t('knowledge.editor.publishImagePreview')}</h3>
          <div className="relative flex aspect-3/2 items-center justify-center overflow-hidden rounded-control bg-elevated text-caption text-muted-foreground">
            {isLoaded ? (
              <img
                src={picture.previewUri}
                alt={t('knowledge.editor.publishImagePreview')}
                className="absolute top-0 left-0 max-w-none will-change-transform"
                style={{
                  width: percent(1 / width),
                  height: percent(1 / height),
                  transform: `translate(${percent(-x)}, ${percent(-y)})`,
                }}
              />
            ) : (
              t('knowledge.editor.publishImagePreviewEmpty')
            )}
          </div>
        </div>
      </DialogContent>
      <DialogFooter>
        <Button variant="outline" disabled={isSaving} onClick={onClose}>
          {t('knowledge.editor.publishImageCropCancel')}
        </Button>
        {/* The second click of a double click would confirm the next picture unseen. */}
        <Button
          disabled={!isLoaded}
          busy={isSaving}
          onClick={({ detail }) => detail < 2 && onConfirm(rectangle)}
        >
          {t('knowledge.editor.publishImageCropConfirm')}
        </Button>
      </DialogFooter>
    </>
  )
}
