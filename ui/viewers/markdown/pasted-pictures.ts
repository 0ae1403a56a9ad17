import { toast } from 'sonner'
import { noteUnfinishedPaste } from '../editing/unsaved-files'

// A pasted picture becomes part of the document's text. At the size that a camera gives it, typing would be slow, and
// exporting or publishing would refuse the document.

/** Smaller pictures stay as they are. */
const SMALL_BYTES = 150_000
const LONG_EDGE_PX = 1600
/** Long screenshots are not made narrower than this, so that their text stays readable. */
const SHORT_EDGE_PX = 800
const JPEG_QUALITIES = [0.82, 0.7]

async function isAnimated(picture: Blob) {
  const decoder = new ImageDecoder({ data: await picture.arrayBuffer(), type: picture.type })
  try {
    await decoder.tracks.ready
    return decoder.tracks.selectedTrack?.animated ?? false
  } finally {
    decoder.close()
  }
}

function draw(picture: ImageBitmap, scale: number) {
  const canvas = new OffscreenCanvas(Math.round(picture.width * scale), Math.round(picture.height * scale))
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
  const { data } = context.getImageData(0, 0, canvas.width, canvas.height)
  let isOpaque = true
  for (let alpha = 3; isOpaque && alpha < data.length; alpha += 4) isOpaque = data[alpha] === 255
  return { canvas, isOpaque }
}

/** Returns the picture in the size that a web article needs, or the picture itself if that saves nothing. */
async function shrink(picture: Blob): Promise<Blob> {
  if (picture.size <= SMALL_BYTES || picture.type === 'image/svg+xml') return picture
  try {
    if (await isAnimated(picture)) return picture
    const bitmap = await createImageBitmap(picture)
    const edges = [bitmap.width, bitmap.height].sort((a, b) => a - b)
    let scale = Math.min(1, Math.max(LONG_EDGE_PX / edges[1], SHORT_EDGE_PX / edges[0]))
    let { canvas, isOpaque } = draw(bitmap, scale)
    let result = await canvas.convertToBlob({ type: 'image/png' })
    if (isOpaque)
      for (const quality of JPEG_QUALITIES)
        if (result.size > SMALL_BYTES) result = await canvas.convertToBlob({ type: 'image/jpeg', quality })
    // A cut-out product has to stay a PNG, which only gets smaller with fewer pixels.
    while (!isOpaque && result.size > 4 * SMALL_BYTES && edges[1] * scale > SHORT_EDGE_PX) {
      scale = Math.max(0.75 * scale, SHORT_EDGE_PX / edges[1])
      ;({ canvas } = draw(bitmap, scale))
      result = await canvas.convertToBlob({ type: 'image/png' })
    }
    bitmap.close()
    return result.size < picture.size ? result : picture
  } catch (error) {
    console.warn('Failed to shrink a pasted picture:', error)
    return picture
  }
}

const readDataUrl = (blob: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })

/** Inserts pasted and dropped pictures, which the editor would take at their full size. */
export function shrinkPastedPictures(surface: HTMLElement) {
  const selection = getSelection()!

  async function insert(pictures: File[]) {
    const place = selection.getRangeAt(0)
    for (const picture of pictures) {
      const src = await readDataUrl(await shrink(picture))
      if (!surface.isConnected)
        return void toast.error('图片没有插入', {
          description: '文档在图片处理完之前关闭了，请重新打开文档并粘贴图片',
        })
      // The user may have gone elsewhere in the meantime.
      if (!surface.contains(selection.anchorNode)) {
        selection.removeAllRanges()
        selection.addRange(place)
      }
      const image = Object.assign(document.createElement('img'), { alt: picture.name, src })
      document.execCommand('insertHTML', false, image.outerHTML)
    }
  }

  /** Returns the pictures that the event brings, unless the editor is to handle it. */
  function takePictures(event: Event, transfer: DataTransfer | null) {
    const pictures = [...(transfer?.files ?? [])].filter(({ type }) => type.startsWith('image/'))
    // Pictures copied from a web page or an office program come with HTML, which the editor handles.
    if (!pictures.length || transfer!.getData('text/html') || !surface.isContentEditable) return undefined
    event.preventDefault()
    event.stopImmediatePropagation()
    return pictures
  }

  const options = { capture: true }
  surface.addEventListener(
    'paste',
    event => {
      const pictures = takePictures(event, event.clipboardData)
      if (pictures) noteUnfinishedPaste(insert(pictures))
    },
    options,
  )
  surface.addEventListener(
    'drop',
    event => {
      const pictures = takePictures(event, event.dataTransfer)
      const place = document.caretRangeFromPoint(event.clientX, event.clientY)
      if (!pictures || !place) return
      selection.removeAllRanges()
      selection.addRange(place)
      noteUnfinishedPaste(insert(pictures))
    },
    options,
  )
}
