import type { ClipboardContent } from './messages'

/** Works only inside a page. */
export function toClipboardItem({ text, html, image }: ClipboardContent): ClipboardItem {
  const blobs: Record<string, Blob> = {}
  const add = (type: string, part: BlobPart | undefined) => {
    if (part !== undefined) blobs[type] = new Blob([part], { type })
  }
  add('text/plain', text)
  add('text/html', html)
  add('image/png', image && Uint8Array.fromBase64(image))
  return new ClipboardItem(blobs)
}
