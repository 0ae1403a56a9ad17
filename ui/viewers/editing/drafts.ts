export interface Draft {
  content: string
  /** ISO 8601. */
  savedAt: string
}

interface DraftRecord extends Draft {
  brandId?: string
}

function readRecord(key: string): DraftRecord | undefined {
  try {
    const record = JSON.parse(localStorage.getItem(key) ?? '')
    if (typeof record.content !== 'string') return undefined
    return { ...record, savedAt: record.savedAt ?? new Date().toISOString() }
  } catch {
    return undefined
  }
}

/** The place in local storage for the unsaved text of one file of one brand. */
export class DraftSlot {
  readonly #sharedKey: string
  readonly #brandId: string | undefined
  /** Brands have files of the same name. This key is used while another brand's draft occupies the shared one. */
  readonly brandKey: string

  constructor({ scene, fileKey, brandId }: { scene: string; fileKey: string; brandId?: string }) {
    this.#sharedKey = `velmora-draft:${encodeURIComponent(scene)}:${encodeURIComponent(fileKey)}`
    this.#brandId = brandId
    this.brandKey = `${this.#sharedKey}:${brandId}`
  }

  get #key() {
    if (readRecord(this.brandKey)) return this.brandKey
    const owner = readRecord(this.#sharedKey)?.brandId
    return owner && owner !== this.#brandId ? this.brandKey : this.#sharedKey
  }

  /** An empty draft counts as none. */
  read(): Draft | undefined {
    const record = readRecord(this.#key)
    return record?.content ? record : undefined
  }

  /** Returns false when the storage refuses the text. */
  write(content: string) {
    const record: DraftRecord = { content, savedAt: new Date().toISOString(), brandId: this.#brandId }
    try {
      localStorage.setItem(this.#key, JSON.stringify(record))
      return true
    } catch (error) {
      console.error('Failed to store draft:', error)
      return false
    }
  }

  remove() {
    localStorage.removeItem(this.#key)
  }
}
