// Runs in a page of ours beside the foreign ones: only a page can reach the engine's clipboard.
import type { ClipboardContent } from './messages'

let ownChanges = 0
let changed: (() => void) | undefined
navigator.clipboard.addEventListener('clipboardchange', () => {
  if (ownChanges) ownChanges--
  else changed?.()
})

/** Resolves when a page has copied something. */
export async function nextCopy(): Promise<ClipboardContent> {
  await new Promise<void>(resolve => {
    changed = resolve
  })
  const items = await navigator.clipboard.read()
  const blobOf = async (type: string) => items.find(item => item.types.includes(type))?.getType(type)
  const [text, html, image] = await Promise.all(['text/plain', 'text/html', 'image/png'].map(blobOf))
  return {
    text: await text?.text(),
    html: await html?.text(),
    image: image && new Uint8Array(await image.arrayBuffer()).toBase64(),
  }
}

export async function write({ text, html, image }: ClipboardContent) {
  const content: Record<string, Blob> = {}
  if (text !== undefined) content['text/plain'] = new Blob([text], { type: 'text/plain' })
  if (html !== undefined) content['text/html'] = new Blob([html], { type: 'text/html' })
  if (image !== undefined)
    content['image/png'] = new Blob([Uint8Array.fromBase64(image)], { type: 'image/png' })
  ownChanges++
  try {
    await navigator.clipboard.write([new ClipboardItem(content)])
  } catch (error) {
    ownChanges--
    throw error
  }
}
