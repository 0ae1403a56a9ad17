import { desktopAPI } from '../../bridge'
import { escapePath } from '../../chat/files/file-paths'
import { decodeDataUrl } from '../data-url'
import { findLocalPicture, isRelative } from './find-local-picture'

/**
 * Shows the pictures of an editing surface that have a relative address. Their content goes into `srcset`, because
 * `src` is what the editor writes to the file. Returns the function that stops this.
 */
export function showLocalPictures(surface: HTMLElement, documentPath: string) {
  /** The editor rebuilds a block at every key press, so each picture is read only once. */
  const urls = new Map<string, Promise<string | undefined>>()

  async function load(source: string) {
    const path = await findLocalPicture(source, documentPath)
    const file = path && (await desktopAPI.localfiles.readBinary(escapePath(path))).data
    if (!file) return undefined
    const { bytes, type } = decodeDataUrl(file.dataUrl)
    return URL.createObjectURL(new Blob([bytes], { type }))
  }

  async function show(picture: HTMLImageElement) {
    const source = picture.getAttribute('src') ?? ''
    if (isRelative(source) && !urls.has(source)) urls.set(source, load(source))
    const url = await urls.get(source)
    if (picture.getAttribute('src') !== source) return
    if (url) picture.srcset = url
    else picture.removeAttribute('srcset')
  }

  function showAllIn(node: Node) {
    if (node instanceof HTMLImageElement) void show(node)
    else if (node instanceof Element) node.querySelectorAll('img').forEach(show)
  }

  const observer = new MutationObserver(records => {
    for (const { type, target, addedNodes } of records)
      if (type === 'attributes') showAllIn(target)
      else addedNodes.forEach(showAllIn)
  })
  observer.observe(surface, { subtree: true, childList: true, attributeFilter: ['src'] })
  showAllIn(surface)

  return () => {
    observer.disconnect()
    for (const loading of urls.values()) void loading.then(url => url && URL.revokeObjectURL(url))
  }
}
