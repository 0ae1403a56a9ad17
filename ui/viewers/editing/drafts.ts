export interface Draft {
  content: string
  /** ISO 8601. */
  savedAt: string
}

interface DraftRecord extends Draft {
  brandId?: string
  /** Earlier drafts about which the user has not decided yet, the latest first. */
  earlier?: Draft[]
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
  /** True while the stored draft is this session's own text. Otherwise it waits for the user's decision. */
  #isOwn = false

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

  /** Makes the stored draft wait for the user's decision, so that later writes and saves leave it alone. */
  offer() {
    this.#isOwn = false
    return this.read()
  }

  /** The user restored the draft, so it is the session's own text now. */
  adopt() {
    this.#isOwn = true
  }

  /** Stores the session's own text. Returns false when the storage refuses it. */
  write(content: string) {
    const stored = this.read() as DraftRecord | undefined
    const { earlier = [], ...last } = stored ?? {}
    const isNew = stored && !this.#isOwn && stored.content !== content
    const record: DraftRecord = {
      content,
      savedAt: new Date().toISOString(),
      brandId: this.#brandId,
      earlier: isNew ? [last as Draft, ...earlier] : earlier,
    }
    try {
      localStorage.setItem(this.#key, JSON.stringify(record))
      this.#isOwn = true
      return true
    } catch (error) {
      console.error('Failed to store draft:', error)
      return false
    }
  }

  /** Removes the session's own text, which is in the file now. */
  removeOwn() {
    if (this.#isOwn) this.remove()
  }

  /** Removes the stored draft. The one before it takes its place. */
  remove() {
    const key = this.#key
    const { earlier: [last, ...earlier] = [] } = readRecord(key) ?? {}
    if (last) localStorage.setItem(key, JSON.stringify({ ...last, brandId: this.#brandId, earlier }))
    else localStorage.removeItem(key)
    this.#isOwn = false
  }

  removeAll() {
    localStorage.removeItem(this.#key)
  }
}
