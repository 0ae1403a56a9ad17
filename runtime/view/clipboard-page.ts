// Runs in a helper page of the view engine, because only a page can access that engine's clipboard.
import { toClipboardItem } from './clipboard-item'
import type { ClipboardContent } from './messages'

let ownChanges = 0
/** Starts as true, because a page may have copied something before this helper loaded. */
let hasNews = true
let tell = () => {}

navigator.clipboard.addEventListener('clipboardchange', () => {
  if (ownChanges) ownChanges--
  else {
    hasNews = true
    tell()
  }
})

/** Resolves with the next content that a page copies. */
export async function nextCopy(): Promise<ClipboardContent> {
  if (!hasNews)
    await new Promise<void>(resolve => {
      tell = resolve
    })
  hasNews = false
  const items = await navigator.clipboard.read()
  const blobOf = async (type: string) => items.find(item => item.types.includes(type))?.getType(type)
  const [text, html, image] = await Promise.all(['text/plain', 'text/html', 'image/png'].map(blobOf))
  return {
    text: await text?.text(),
    html: await html?.text(),
    image: image && new Uint8Array(await image.arrayBuffer()).toBase64(),
  }
}

export async function write(content: ClipboardContent) {
  ownChanges++
  try {
    await navigator.clipboard.write([toClipboardItem(content)])
  } catch (error) {
    ownChanges--
    throw error
  }
}
