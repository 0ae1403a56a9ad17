import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { toast } from 'sonner'
import { createStore } from 'zustand'
import { errorMessage } from '../../../common/error-message'
import { tracker } from '../../usage/tracker'
import { inTurn } from '../../workspace/in-turn'
import { type FileLoadResult, fileNameOf, getRendererType, isEditableType } from '../file-types'
import { type Draft, DraftSlot } from './drafts'
import { describeSaveFailure, isConflict, isDiskFull } from './save-failure'
import { noteUnsavedFile, unsavedFiles } from './unsaved-files'

export interface SessionSettings {
  fileKey: string
  fileType: string
  scene: string
  brandId?: string
  readOnly: boolean
  maxLength?: number
  autoSaveDelay: number
  onLoad(): Promise<FileLoadResult>
  /**
   * Without `expected`, replaces whatever the file holds. Otherwise rejects with the code "conflict" when the file holds
   * another text or is gone, which `details.type` tells apart.
   */
  onSave?(content: string, expected?: string): Promise<void>
}

export interface SessionState {
  /** What the view was last given. Typing does not change it. */
  shown?: FileLoadResult
  /** Counts the replacements of `shown`, whose text may equal an earlier one. */
  revision: number
  loadFailure?: FileLoadResult['failure']
  length: number
  isFocused: boolean
  isSaving: boolean
  lastSaved?: Date
  /** Set while the text on show is not in the file and no autosave will put it there. */
  unsaved?: {
    /** "changed" and "missing" wait for the user's decision. */
    reason: 'failed' | 'restored' | 'changed' | 'missing'
    /** What the user can do something about, such as a full disk. */
    cause?: string
    hasDraft: boolean
  }
  offeredDraft?: Draft
}

type UnsavedReason = NonNullable<SessionState['unsaved']>['reason']
type SaveType = 'auto' | 'unmount_flush'

const RETRY_DELAY_MS = 10_000
/** A crash must not take much of what somebody writes without a pause. */
const LONGEST_TYPING_MS = 4000

const hashOf = (text: string) => bytesToHex(sha256(utf8ToBytes(text)))

/** One opened file: loading, autosave, drafts, and changes that others make on disk. */
export class FileSession {
  readonly store = createStore<SessionState>(() => ({
    revision: 0,
    length: 0,
    isFocused: false,
    isSaving: false,
  }))
  readonly #set = this.store.setState
  readonly #draft: DraftSlot
  #settings: SessionSettings
  #isOpen = false
  /** The file's content as this editor last read or wrote it. */
  #known: FileLoadResult['content'] | undefined
  #current: string | undefined
  #pendingText: string | undefined
  #hasSkippedReload = false
  #timer: ReturnType<typeof setTimeout> | undefined
  /** The time of the first change since the last save began. */
  #typingSince: number | undefined

  constructor(settings: SessionSettings) {
    this.#settings = settings
    this.#draft = new DraftSlot(settings)
  }

  /** Takes the host's latest callbacks. */
  configure(settings: SessionSettings) {
    this.#settings = settings
  }

  /** Loads the file. Returns the function that closes it, which saves what is pending. */
  open() {
    this.#isOpen = true
    void this.load()
    // A closing window cannot wait for a save.
    const keepDraft = () => this.#pending !== undefined && this.#writeDraft(this.#pending)
    addEventListener('pagehide', keepDraft)
    return () => {
      this.#isOpen = false
      void this.#save('unmount_flush').then(() => removeEventListener('pagehide', keepDraft))
    }
  }

  async load() {
    this.#set({ loadFailure: undefined })
    const result = await this.#inQueue(() => this.#read())
    if (!this.#isOpen) return
    if (result.failure) {
      console.error('Failed to load file content:', result.failure)
      return this.#set({ loadFailure: result.failure })
    }
    const { fileType, readOnly } = this.#settings
    if (result.contentType === 'binary' && isEditableType(fileType))
      console.warn('Expected text content but got binary. Downgrading to fallback renderer.')
    this.#takeIn(result)
    this.track('editor_file_open', {
      renderer: getRendererType(fileType),
      is_readonly: readOnly,
      has_draft: !!this.#draft.read(),
    })
  }

  /** Shows a change on disk. While the editor is in use, that waits until it loses the focus. */
  reload() {
    return this.#inQueue(async () => {
      if (!this.#isOpen) return
      const result = await this.#read()
      if (result.failure) return console.error('Failed to hot-reload file:', result.failure)
      const isChanged =
        result.contentType === 'text'
          ? result.content !== this.#known
          : result.lastModified !== this.#state.shown?.lastModified
      this.#hasSkippedReload = isChanged && (this.#pending !== undefined || this.#state.isFocused)
      if (isChanged && !this.#hasSkippedReload) this.#takeIn(result)
    })
  }

  get fileName() {
    return fileNameOf(this.#settings.fileKey)
  }

  readonly getCurrentContent = () => this.#current

  readonly change = (text: string) => {
    const { readOnly, maxLength, autoSaveDelay } = this.#settings
    if (readOnly || this.#current === undefined) return
    if (this.#isOverLimit(text) && !this.#isOverLimit(this.#pending ?? ''))
      this.track('editor_length_limit_exceeded', { current_length: text.length, max_length: maxLength })
    this.#current = this.#pending = text
    this.#set({ length: text.length, offeredDraft: undefined })
    this.#cancelTimer()
    this.#typingSince ??= performance.now()
    const delay = Math.min(autoSaveDelay, this.#typingSince + LONGEST_TYPING_MS - performance.now())
    if (!this.#isOverLimit(text)) this.#timer = setTimeout(() => this.#save('auto'), delay)
  }

  readonly focus = () => this.#set({ isFocused: true })

  readonly blur = () => {
    this.#set({ isFocused: false })
    if (this.#pending !== undefined && (this.#state.unsaved || !this.#timer)) void this.#save('auto')
    if (this.#hasSkippedReload) void this.reload()
  }

  /** Saves the text on show, also a restored draft. Resolves to whether the file holds it afterwards. */
  readonly flushSave = async () => {
    if (this.#current !== undefined && this.#current !== this.#known) this.#pending = this.#current
    await this.#save('auto')
    return this.#current !== undefined && this.#pending === undefined
  }

  /** Also saves what is typed meanwhile. */
  async savePending() {
    let text: string | undefined
    while (this.#pending !== undefined && this.#pending !== text) {
      text = this.#pending
      await this.#save('auto')
    }
  }

  /** Runs the host's delete between saves. After it has succeeded, nothing is written any more. */
  readonly runDelete = (deleteFile: () => Promise<void>) =>
    this.#inQueue(async () => {
      await deleteFile()
      this.#current = this.#pending = undefined
      this.#draft.removeAll()
    })

  /** The user chose to write over the changed file, or to create the missing one again. */
  saveAnyway() {
    return this.#save('auto', this.#state.unsaved?.reason)
  }

  /** The user chose the changed file. Their own text stays available as a draft, unless they gave it up. */
  takeFileVersion({ dropText = false } = {}) {
    return this.#inQueue(async () => {
      const result = await this.#read()
      if (result.failure) return this.#keepUnsaved(result.failure === 'missing' ? 'missing' : 'failed')
      const isKept = this.#pending === undefined || this.#writeDraft(this.#pending)
      if (!isKept && !dropText) return this.#keepUnsaved('changed')
      this.#pending = undefined
      this.#takeIn(result)
    })
  }

  applyDraft() {
    const { offeredDraft, shown } = this.#state
    if (!offeredDraft || !shown) return
    const fileText = this.#current ?? ''
    const base = hashOf(fileText)
    const isKept =
      !fileText || base === offeredDraft.base || this.#draft.keepReplaced(offeredDraft, fileText, base)
    // The next save will then find another text in the file, and ask.
    if (!isKept) this.#known = ''
    this.#draft.adopt()
    this.#show({ ...shown, content: offeredDraft.content })
    this.#set({ unsaved: { reason: 'restored', hasDraft: true } })
    this.#closeDraftOffer('editor_draft_restore', offeredDraft)
  }

  discardDraft() {
    const { offeredDraft } = this.#state
    if (!offeredDraft) return
    this.#draft.remove()
    this.#closeDraftOffer('editor_draft_discard', offeredDraft)
    this.#set({ offeredDraft: this.#findDraft() })
  }

  readonly track: typeof tracker.track = (event, properties) => {
    const { brandId, fileType, scene } = this.#settings
    tracker.track(event, { brand_id: brandId, file_type: fileType, scene, ...properties })
  }

  /** `conflict` is the one about which the user has decided. The file may have changed once more since the question. */
  #save(saveType: SaveType, conflict?: string) {
    this.#cancelTimer()
    this.#typingSince = undefined
    return this.#inQueue(async () => {
      const { onSave } = this.#settings
      const text = this.#pending
      if (text === undefined) return
      if (!onSave || this.#isOverLimit(text)) return this.#keepUnsaved('failed')

      const event = { save_type: saveType, content_length: text.length }
      let reason: UnsavedReason = 'failed'
      this.#set({ isSaving: true })
      try {
        await onSave(text, this.#known as string).catch(async error => {
          if (!isConflict(error)) throw error
          reason = error.details.type
          const isLeftWithoutFile = !this.#isOpen && this.#isFileLost(reason)
          if (reason !== conflict && !isLeftWithoutFile) throw error
          await onSave(text)
          if (isLeftWithoutFile)
            toast.warning(`「${this.fileName}」已在别处被删除或移动`, {
              description: '您的修改尚未保存，因此已重新创建此文档',
              duration: 10_000,
            })
        })
        this.#markSaved(text)
        this.track('editor_content_save', { ...event, status: 'success' })
      } catch (error) {
        if (isConflict(error)) return this.#keepUnsaved(error.details.type)
        console.error(`Failed to save document ${this.#settings.fileKey}:`, error)
        this.#keepUnsaved(reason, error)
        // The cause may pass, as when the user has made room on the disk.
        if (this.#isOpen) this.#timer ??= setTimeout(() => this.#save('auto'), RETRY_DELAY_MS)
        this.track('editor_content_save', { ...event, status: 'failure', error_message: errorMessage(error) })
      } finally {
        this.#set({ isSaving: false })
      }
    })
  }

  #markSaved(text: string) {
    this.#known = text
    if (this.#pending === text) {
      this.#pending = undefined
      this.#draft.removeOwn()
    }
    this.#set({ lastSaved: new Date(), unsaved: undefined })
  }

  #keepUnsaved(reason: UnsavedReason, error?: unknown) {
    if (this.#pending === undefined) return
    // A draft on a full disk would not survive a restart.
    const hasDraft = this.#writeDraft(this.#pending) && !isDiskFull(error) && !this.#isFileLost(reason)
    const cause = describeSaveFailure(error)
    this.#set({ unsaved: { reason, cause, hasDraft } })
    if (this.#isOpen) return
    if (hasDraft) return noteUnsavedFile(this.#draft.brandKey, undefined)
    toast.error(`「${this.fileName}」未能保存`, {
      id: this.#draft.brandKey,
      description: cause,
      duration: 10_000,
      action: { label: '重试', onClick: () => void this.#save('auto') },
    })
  }

  /** True when no document is left that could offer the draft. */
  #isFileLost(reason: UnsavedReason) {
    return reason === 'missing' && !this.#draft.isFileMoved
  }

  #writeDraft(text: string) {
    return this.#draft.write(text, hashOf(this.#known as string))
  }

  /** Returns the draft about which the user has to decide. One that the file holds is not needed any more. */
  #findDraft() {
    if (this.#draft.read()?.content === this.#known) this.#draft.remove()
    return this.#draft.offer()
  }

  #takeIn(result: FileLoadResult) {
    this.#known = result.content
    this.#hasSkippedReload = false
    this.#show(result)
    const offeredDraft = this.#settings.readOnly ? undefined : this.#findDraft()
    this.#set({ offeredDraft, loadFailure: undefined, unsaved: undefined })
    const earlier = unsavedFiles.getState().get(this.#draft.brandKey)
    if (earlier && earlier !== this) this.#resume(earlier)
  }

  /** Goes on with the text of a closed session that neither the file nor the storage took. */
  #resume(earlier: FileSession) {
    const { shown } = this.#state
    const text = earlier.#pending
    if (!shown || text === undefined) return
    earlier.#pending = undefined
    this.#known = earlier.#known
    this.#show({ ...shown, content: text })
    this.#pending = text
    if (this.#state.offeredDraft?.content === text) this.#draft.adopt()
    this.#set({ offeredDraft: undefined })
    void this.#save('auto')
  }

  #show(shown: FileLoadResult) {
    const { content, contentType } = shown
    this.#current = contentType === 'text' && typeof content === 'string' ? content : undefined
    this.#set(({ revision }) => ({ shown, revision: revision + 1, length: this.#current?.length ?? 0 }))
  }

  #closeDraftOffer(event: 'editor_draft_restore' | 'editor_draft_discard', draft: Draft) {
    this.#set({ offeredDraft: undefined })
    this.track(event, { draft_age_ms: Date.now() - Date.parse(draft.savedAt) })
  }

  /** Text that the file does not hold yet. It stays until a save of it succeeds. */
  get #pending() {
    return this.#pendingText
  }

  set #pending(text: string | undefined) {
    this.#pendingText = text
    noteUnsavedFile(this.#draft.brandKey, text === undefined ? undefined : this)
  }

  async #read(): Promise<FileLoadResult> {
    try {
      return await this.#settings.onLoad()
    } catch (error) {
      console.error('Failed to read file:', error)
      return { content: '', contentType: 'text', failure: 'unreadable' }
    }
  }

  #cancelTimer() {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  #isOverLimit(text: string) {
    return isOverLimit(text.length, this.#settings.maxLength)
  }

  /** The queue outlives the session, so reopening a file waits for the save that closing it started. */
  #inQueue<T>(task: () => Promise<T>) {
    return inTurn(this.#draft.brandKey, task)
  }

  get #state() {
    return this.store.getState()
  }
}

/** A limit of 0 means none. */
export const isOverLimit = (length: number, maxLength = 0) => maxLength > 0 && length > maxLength
