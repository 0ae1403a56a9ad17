import { setTimeout as delay } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/protocol'
import type { Box, Field } from './messages'
import type { TakenPicture } from './picture-queue'

/** A moving page needs no more; at rest it is drawn without loss. */
const quality = 80
const patchQuality = 90
/** The page counts as at rest this long after its last frame. */
const restMs = 150
/** Between two keys, a picture of the whole would hold up that of the next key. */
const typingMs = 1000
/** Who types without a pause misses the rest of the page for no longer than this. */
const maxHeldMs = 500
/** A field as large as this gains nothing over the next frame. */
const maxPatchArea = 400_000

/** Sends pictures of a page: every change while it moves, a sharp one at rest, and what a key has typed at once. */
export class PageStream {
  /** The view's own size; a debugger may give the page another one. */
  #size = { width: 0, height: 0, ratio: 1 }
  /** Set where the engine's screen cannot take the window's pixel ratio. */
  emulatedRatio: number | undefined
  /** The field that has the focus: where the next key will show. */
  field: Field | null = null
  #isOn = false
  #isHeld = false
  #heldTimer: NodeJS.Timeout | undefined
  /** When the first frame was held back that nobody has seen since; 0 if there is none. */
  #heldSince = 0
  #lastFrame = ''
  #restTimer: NodeJS.Timeout | undefined
  /** While the engine takes a picture of a part, it shows nothing but that part to everybody. */
  #patch: { isStale: boolean; done: Promise<void> } | undefined
  #patchedAt = 0
  #typedAt = 0
  #patchedBox: Box | undefined
  #photographs = 0
  #frameSize = { width: 0, height: 0 }

  constructor(
    private readonly session: Session,
    /** The session that gave the page its size: a picture taken by another would take that away. */
    private readonly camera: () => Session,
    private readonly show: (picture: TakenPicture) => void,
  ) {
    session.on('Page.screencastFrame', frame => this.#receive(frame))
  }

  get size() {
    return this.#size
  }

  set size(size: Size & { ratio: number }) {
    const hasNewLimit = this.#isOn && Math.max(size.ratio, this.#size.ratio) > 1
    this.#size = size
    if (!hasNewLimit) return
    this.setOn(false)
    this.setOn(true)
  }

  setOn(isOn: boolean) {
    if (isOn === this.#isOn) return
    this.#isOn = isOn
    clearTimeout(this.#restTimer)
    this.#lastFrame = ''
    this.#isHeld = false
    if (isOn) void this.#start()
    else this.session.send('Page.stopScreencast').catch(() => {})
  }

  /** To be called before something is typed: a frame of the whole page would hold up the picture of the field. */
  holdFrames() {
    this.#typedAt = Date.now()
    if (this.#isHeld || !this.#fieldBox()) return
    this.#heldSince ||= this.#typedAt
    if (this.#typedAt - this.#heldSince > maxHeldMs) return
    this.#isHeld = true
    this.session.send('Page.stopScreencast').catch(() => {})
    // A hung page may never say that it has got the key.
    this.#heldTimer = setTimeout(() => this.#releaseFrames(), maxHeldMs)
  }

  #releaseFrames() {
    clearTimeout(this.#heldTimer)
    if (!this.#isHeld) return
    this.#isHeld = false
    if (this.#isOn) void this.#start()
  }

  async #start() {
    try {
      // Frames of a moving page stay at CSS size: encoding every device pixel would halve their rate.
      const { width, height, ratio } = this.#size
      const limit = ratio > 1 ? { maxWidth: width, maxHeight: height } : {}
      await this.session.send('Page.startScreencast', { format: 'jpeg', quality, ...limit })
      if (!this.#isOn || this.#lastFrame) return
      // A page that just came to rest may send no frame at all.
      this.#frameSize = { width, height }
      this.#restLater()
    } catch (error) {
      // For a moment there is no page: one is making way for another site's.
      if (!String(error).includes('active page')) return
      await delay(restMs)
      if (this.#isOn && !this.#isHeld) await this.#start()
    }
  }

  /** Shows what was typed before the next frame can: a small picture is made faster than a large one. */
  async showField(): Promise<void> {
    if (this.#patch) {
      this.#patch.isStale = true
      return
    }
    const box = this.#fieldBox()
    if (box) {
      const patch = { isStale: false, done: this.#showPart(box) }
      this.#patch = patch
      await patch.done
      this.#patch = undefined
      if (patch.isStale) return this.showField()
    }
    this.#releaseFrames()
  }

  /** The part of the view that a picture of its own is worth. */
  #fieldBox() {
    // While it takes a picture of a part, the engine scrolls as if the page were no larger than that.
    if (!this.#isOn || !this.field || this.field.isOnScrollingPage || this.#photographs) return
    if (this.camera() !== this.session) return
    const box = whole(this.field.box)
    const area = box.width * box.height
    return area && area <= maxPatchArea && !hasSize(box, this.#frameSize) ? box : undefined
  }

  /** The page has the size of a part of it for a moment: what is done meanwhile would go astray. */
  get isInPart() {
    return this.#patch !== undefined
  }

  async whole() {
    while (this.#patch) await this.#patch.done
  }

  /** A picture for others than the window. */
  async photograph(clip?: Protocol.Page.Viewport): Promise<Uint8Array> {
    this.#photographs++
    try {
      await this.whole()
      const { data } = await this.camera().send('Page.captureScreenshot', { format: 'png', clip })
      return Buffer.from(data, 'base64')
    } finally {
      this.#photographs--
    }
  }

  async #showPart(box: Box) {
    this.#patchedBox = box
    const takenAt = Date.now() / 1000
    const clip = { ...box, scale: 1 }
    const picture = await this.session
      .send('Page.captureScreenshot', { format: 'jpeg', quality: patchQuality, clip })
      .catch(() => undefined)
    this.#patchedAt = takenAt
    if (!picture || !this.#isOn) return
    this.show({ kind: 'patch', data: picture.data, box })
    // What else the key changed comes with the next frame; there is not always one.
    this.#restLater()
  }

  #receive({ sessionId, data, metadata }: Protocol.Page.ScreencastFrameEvent) {
    this.session.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    const { deviceWidth: width, deviceHeight: height, timestamp = 0 } = metadata
    // Taking a picture makes the engine send it as a frame too, and then the frame before once more.
    if (!this.#isOn || this.#isOfPicture({ width, height }) || data === this.#lastFrame) return
    this.#heldSince = 0
    this.#lastFrame = data
    this.#frameSize = { width, height }
    const isBehindPatch = timestamp < this.#patchedAt
    this.show({ kind: 'frame', data, box: { x: 0, y: 0, width, height }, isBehindPatch })
    this.#restLater()
  }

  #isOfPicture({ width, height }: Size) {
    const ratio = this.emulatedRatio ?? 1
    const inPage = { width: width / ratio, height: height / ratio }
    const parts = this.#patchedBox ? [this.#patchedBox] : []
    return (
      parts.some(part => hasSize(part, { width, height }) || hasSize(part, inPage)) ||
      (ratio !== 1 && hasSize(this.#size, inPage))
    )
  }

  async #showAtRest() {
    const frame = this.#lastFrame
    const startedAt = Date.now() / 1000
    const picture = this.#patch
      ? undefined
      : await this.camera()
          .send('Page.captureScreenshot', { format: 'png' })
          .catch(() => undefined)
    if (!this.#isOn || frame !== this.#lastFrame) return
    // A key came between: the picture may show no more than its field.
    if (this.#patch || this.#patchedAt > startedAt) this.#restLater()
    else if (picture) this.show({ kind: 'rest', data: picture.data, box: { x: 0, y: 0, ...this.#frameSize } })
  }

  #restLater() {
    const untilTyped = this.#typedAt + typingMs - Date.now()
    clearTimeout(this.#restTimer)
    this.#restTimer = setTimeout(() => void this.#showAtRest(), Math.max(restMs, untilTyped))
  }
}

type Size = Pick<Box, 'width' | 'height'>
/** At a fractional display scale the engine rounds sizes to whole device pixels. */
const hasSize = (a: Size, b: Size) => Math.abs(a.width - b.width) < 1 && Math.abs(a.height - b.height) < 1

function whole({ x, y, width, height }: Box): Box {
  const left = Math.floor(x)
  const top = Math.floor(y)
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top }
}
