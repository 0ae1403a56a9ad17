import type { WindowEvents } from '../../../common/ipc/events'
import {
  childPath,
  isBelow,
  KNOWLEDGE_ROOT,
  type KnowledgePath,
  movedPath,
  pathInKnowledge,
} from '../../../common/knowledge-path'
import { MoveLog } from '../../../common/move-log'

export interface Draft {
  content: string
  /** ISO 8601. */
  savedAt: string
  /** The hash of the file's text from which the draft was made. Drafts of older versions have none. */
  base?: string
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

const newDraft = (content: string, base?: string): Draft => ({
  content,
  savedAt: new Date().toISOString(),
  base,
})

const moved = new MoveLog()

/** The place in local storage for the unsaved text of one file of one brand. */
export class DraftSlot {
  readonly #scene: string
  readonly #findFile: () => KnowledgePath | null
  readonly #file: KnowledgePath
  readonly #brandId: string | undefined
  /** Identifies the file as it was called when this slot was made. */
  readonly brandKey: string
  /** True while the stored draft is this session's own text. Otherwise it waits for the user's decision. */
  #isOwn = false

  constructor({ scene, fileKey, brandId }: { scene: string; fileKey: string; brandId?: string }) {
    this.#scene = scene
    this.#brandId = brandId
    this.#file = childPath(KNOWLEDGE_ROOT, fileKey)
    this.#findFile = moved.track(brandId, this.#file)
    this.brandKey = `${this.#sharedKey}:${brandId}`
  }

  /** True once the file is known to have another path, or was deleted in the application. */
  get isFileMoved() {
    return this.#findFile() !== this.#file
  }

  /** The file may have been renamed while it is open. */
  get #sharedKey() {
    const fileKey = pathInKnowledge(this.#findFile() ?? this.#file)
    return `velmora-draft:${encodeURIComponent(this.#scene)}:${encodeURIComponent(fileKey)}`
  }

  /** Brands have files of the same name. A brand has its own key while another one's draft occupies the shared key. */
  get #key() {
    const sharedKey = this.#sharedKey
    const brandKey = `${sharedKey}:${this.#brandId}`
    if (readRecord(brandKey)) return brandKey
    const owner = readRecord(sharedKey)?.brandId
    return owner && owner !== this.#brandId ? brandKey : sharedKey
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

  /** The stored draft is the text on show, so it is the session's own text now. */
  adopt() {
    this.#isOwn = true
  }

  /** Keeps the file's text, which the restored draft will replace, as a draft in turn. Returns false when refused. */
  keepReplaced(restored: Draft, fileText: string, base: string) {
    return this.#store({ ...restored, base }, [newDraft(fileText), ...this.#earlier])
  }

  /** Stores the session's own text. Returns false when the storage refuses it. */
  write(content: string, base: string) {
    const last = this.#isOwn ? undefined : this.read()
    const isStored = this.#store(
      newDraft(content, base),
      last && last.content !== content ? [last, ...this.#earlier] : this.#earlier,
    )
    this.#isOwn ||= isStored
    return isStored
  }

  /** Removes the session's own text, which is in the file now. */
  removeOwn() {
    if (this.#isOwn) this.remove()
  }

  /** Removes the stored draft. The one before it takes its place. */
  remove() {
    const key = this.#key
    const [last, ...earlier] = this.#earlier
    localStorage.removeItem(key)
    if (last) this.#store(last, earlier)
    this.#isOwn = false
  }

  removeAll() {
    localStorage.removeItem(this.#key)
  }

  /** Gives all drafts to another file, in front of those that it has. */
  moveTo(other: DraftSlot) {
    const [latest, ...earlier] = this.#all
    this.removeAll()
    // A storage that is full takes the text back under its old key, which it has just released.
    if (latest && !other.#store(latest, [...earlier, ...other.#all])) this.#store(latest, earlier)
  }

  get #all() {
    const latest = this.read()
    return latest ? [latest, ...this.#earlier] : []
  }

  get #earlier() {
    return readRecord(this.#key)?.earlier ?? []
  }

  #store(latest: Draft, earlier: Draft[]) {
    const plain = ({ content, savedAt, base }: Draft): Draft => ({ content, savedAt, base })
    const record: DraftRecord = {
      ...plain(latest),
      brandId: this.#brandId,
      earlier: earlier.map(plain),
    }
    try {
      localStorage.setItem(this.#key, JSON.stringify(record))
      return true
    } catch (error) {
      console.error('Failed to store draft:', error)
      return false
    }
  }
}

const SCENE = 'knowledge'
const KNOWLEDGE_KEY = new RegExp(`^velmora-draft:${SCENE}:([^:]+)(?::(.+))?$`)

/** Identifies the drafts of a knowledge document. */
export const draftsOfDocument = (brandId: string, path: KnowledgePath) => ({
  scene: SCENE,
  fileKey: pathInKnowledge(path),
  brandId,
})

/** Lets drafts follow their documents. Those of deleted documents are removed. */
export function followDocuments(change: WindowEvents['knowledge:moved']) {
  const { brandId, moves } = change
  moved.add(change)
  const slotOf = (path: KnowledgePath) => new DraftSlot(draftsOfDocument(brandId, path))
  for (const { from, to } of moves)
    for (const key of Object.keys(localStorage)) {
      const [, name, owner = readRecord(key)?.brandId ?? brandId] = KNOWLEDGE_KEY.exec(key) ?? []
      if (!name || owner !== brandId) continue
      const path = childPath(KNOWLEDGE_ROOT, decodeURIComponent(name))
      if (path !== from && !isBelow(path, from)) continue
      if (to) slotOf(path).moveTo(slotOf(movedPath(path, from, to)))
      else slotOf(path).removeAll()
    }
}
