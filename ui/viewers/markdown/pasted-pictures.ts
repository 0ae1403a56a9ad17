import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { toast } from 'sonner'
import { decodeDataUrl } from '../data-url'
import { noteUnfinished, unfinishedPastes } from '../editing/unsaved-files'
import { deleteSelection } from './delete-selection'
import type { EmbeddedPictures } from './embedded-pictures'
import { readRtfPictures } from './rtf-pictures'
import { isSourceText, schema } from './schema'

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

/** Office programs describe a copied picture by a temporary file, which the editor cannot show. */
function isLocalPicture(html: string) {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  return !!body.querySelector('img[src^="file:" i]') && !body.textContent.trim()
}

/**
 * Returns copied HTML with embedded pictures, and their contents. Office programs name local files instead, and copy
 * the contents as RTF.
 */
function embedLocalPictures(transfer: DataTransfer | null) {
  const html = transfer?.getData('text/html') ?? ''
  if (!/<img[^>]+(file:|;base64,)/i.test(html) || html.includes('data-pm-slice')) return undefined
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const images = [...body.querySelectorAll('img')]
  const contents = readRtfPictures(transfer!.getData('text/rtf'))
  let missing = 0
  for (const [index, image] of images.entries()) {
    if (!/^file:/i.test(image.src)) continue
    const content = contents.length === images.length && contents[index]
    if (content) image.src = content
    else {
      missing++
      image.remove()
    }
  }
  if (missing)
    toast.warning(`${missing} 张图片没有粘贴`, { description: '请在原文档中单独复制图片，再粘贴到这里' })
  const embedded = images.map(({ src }) => src).filter(src => src.includes(';base64,'))
  return { html: body.innerHTML, embedded }
}

interface Waiting {
  picture: File
  place: number
}

/** Inserts pasted and dropped pictures in the size of a web picture. Until then, their places are remembered. */
export function pastePictures(embedded: EmbeddedPictures) {
  async function insert(view: EditorView, pictures: File[], place: number) {
    view.dispatch(view.state.tr.setMeta(plugin, { added: pictures.map(picture => ({ picture, place })) }))
    for (const picture of pictures) {
      const src = embedded.hide(await readDataUrl(await shrink(picture)))
      if (view.isDestroyed)
        return void toast.error('图片没有插入', {
          description: '文档在图片处理完之前关闭了，请重新打开文档并粘贴图片',
        })
      const { state } = view
      const place = plugin.getState(state)!.find(waiting => waiting.picture === picture)?.place
      const image = schema.nodes.image.create({ src, alt: picture.name })
      const tr =
        place === undefined ? state.tr.replaceSelectionWith(image) : insertNear(state.tr, place, image)
      // A user who has scrolled away meanwhile is not pulled back.
      const wasInSight = isCaretInSight(view)
      view.dispatch(closeHistory(tr).setMeta(plugin, { inserted: picture }))
      const { $from, from } = view.state.selection
      if (wasInSight && $from.nodeBefore === image) showWhenLoaded(view.nodeDOM(from - 1) as Element)
    }
  }

  async function shrinkEmbedded(view: EditorView, contents: string[]) {
    for (const content of contents)
      try {
        const { bytes, type } = decodeDataUrl(content)
        embedded.replace(content, await readDataUrl(await shrink(new Blob([bytes], { type }))))
      } catch (error) {
        console.warn('Failed to read a pasted picture:', error)
      }
    // Reports the new text.
    if (!view.isDestroyed) view.dispatch(view.state.tr)
  }

  /** Returns the pictures that the event brings, unless the editor is to handle it. */
  function takePictures(transfer: DataTransfer | null) {
    const pictures = [...(transfer?.files ?? [])].filter(({ type }) => type.startsWith('image/'))
    // Pictures copied from a web page or with text come with HTML, which the editor handles.
    const html = transfer?.getData('text/html')
    return !html || isLocalPicture(html) ? pictures : []
  }

  const plugin: Plugin<Waiting[]> = new Plugin<Waiting[]>({
    state: {
      init: () => [],
      apply(tr, waiting) {
        const { added = [], inserted }: { added?: Waiting[]; inserted?: File } = tr.getMeta(plugin) ?? {}
        return [
          ...waiting
            .filter(({ picture }) => picture !== inserted)
            .map(({ picture, place }) => ({ picture, place: tr.mapping.map(place) })),
          ...added,
        ]
      },
    },
    props: {
      handlePaste(view, { clipboardData }) {
        const pictures = takePictures(clipboardData)
        const takesHtml = !pictures.length && !isSourceText(view.state.selection.$from.parent)
        const text = takesHtml ? embedLocalPictures(clipboardData) : undefined
        if (text) {
          view.pasteHTML(text.html)
          noteUnfinished(unfinishedPastes, shrinkEmbedded(view, text.embedded))
          return true
        }
        if (!pictures.length) return false
        view.dispatch(deleteSelection(view.state.tr).scrollIntoView())
        noteUnfinished(unfinishedPastes, insert(view, pictures, view.state.selection.from))
        return true
      },
      handleDrop(view, event) {
        const pictures = takePictures(event.dataTransfer)
        const place = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos
        if (!pictures.length || place === undefined) return false
        event.preventDefault()
        noteUnfinished(unfinishedPastes, insert(view, pictures, place))
        return true
      },
    },
  })
  return plugin
}

/** A picture has no height until it has loaded. Then it may reach beyond the window's lower edge. */
const showWhenLoaded = (image: Element) =>
  image.addEventListener('load', () => image.scrollIntoView({ block: 'nearest' }), { once: true })

function isCaretInSight(view: EditorView) {
  const { left, top } = view.coordsAtPos(view.state.selection.from)
  return view.dom.parentElement!.contains(document.elementFromPoint(left, top))
}

/** Inserts a picture at a place, or in a paragraph of its own if the place takes none. */
function insertNear(tr: Transaction, place: number, image: Node) {
  const $place = tr.doc.resolve(place)
  if ($place.parent.inlineContent && $place.parent.canReplaceWith($place.index(), $place.index(), image.type))
    return tr.insert(place, image)
  const after = $place.depth ? $place.after() : place
  return tr.insert(after, schema.nodes.paragraph.create(null, image))
}
