import { desktopAPI } from '../../bridge'
import { escapePath } from '../../chat/files/file-paths'
import { decodeDataUrl } from '../data-url'
import type { EmbeddedPictures } from './embedded-pictures'
import { findLocalPicture, isRelative } from './find-local-picture'

/** Shows the pictures of one document, including embedded ones and those that lie beside the document. */
export class Pictures {
  /** The editor often draws a picture anew, so each file is read only once. */
  readonly #files = new Map<string, Promise<string | undefined>>()
  readonly #embedded: EmbeddedPictures
  /** Pictures with a relative address are looked for from here. */
  documentPath: string | undefined

  constructor(embedded: EmbeddedPictures) {
    this.#embedded = embedded
  }

  async show(image: HTMLImageElement, source: string) {
    const address = this.#embedded.restore(source)
    if (!isRelative(address) || !this.documentPath) {
      image.src = address
      return
    }
    const file = this.#files.get(address) ?? this.#read(address, this.documentPath)
    this.#files.set(address, file)
    image.src = (await file) ?? address
  }

  async #read(address: string, documentPath: string) {
    const path = await findLocalPicture(address, documentPath)
    const file = path && (await desktopAPI.localfiles.readBinary(escapePath(path))).data
    if (!file) return undefined
    const { bytes, type } = decodeDataUrl(file.dataUrl)
    return URL.createObjectURL(new Blob([bytes], { type }))
  }

  stop() {
    for (const file of this.#files.values()) void file.then(url => url && URL.revokeObjectURL(url))
  }
}
