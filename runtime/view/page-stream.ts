import { setTimeout as delay } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Protocol } from 'devtools-protocol'
import type { PageDebugger } from '../debugger'
import type { EventOf, Session } from '../engine/protocol'
import type { Box, Field } from './messages'
import type { TakenPicture } from './picture-queue'

/** The JPEG quality of a moving page. At rest a lossless screenshot follows. */
const quality = 80
const patchQuality = 90
/** The page counts as at rest this long after its last frame. */
const restMs = 150
/** The screenshot at rest waits this long after a key, because it would delay the picture of the next key. */
const typingMs = 1000
/** During continuous typing, frames of the whole page are held back for at most this long. */
const maxHeldMs = 500
/** A hung page is not drawn again. The stream then goes on after this long. */
const hangMs = 2000
/** For a larger field a patch is no faster than the next frame. */
const maxPatchArea = 400_000
/** The engine never completes a screenshot that a navigation overtakes, so each is given up after a time. */
const patchTimeoutMs = 700
const screenshotTimeoutMs = 5000
/** The pauses before its repetitions, because the engine refuses it while it changes to another page. */
const screenshotPausesMs = [0, 200, 600]

/**
 * Streams pictures of a page: frames while it moves, a sharp screenshot at rest, and a quick patch of the focused
 * field after each key.
 */
export class PageStream {
  /** The view's own size; a debugger may give the page another one. */
  #size = { width: 0, height: 0, ratio: 1 }
  /** Set where the engine's screen cannot take the window's pixel ratio. */
  emulatedRatio: number | undefined
  #field: Field | null = null
  /** The time at which the field has moved or grown, or 0 once a later frame shows the page around it. */
  #movedAt = 0
  #isOn = false
  #isHeld = false
  #heldTimer: NodeJS.Timeout | undefined
  /** The time since which frames have been held back, or 0. */
  #heldSince = 0
  #lastFrame: Buffer | undefined
  #restTimer: NodeJS.Timeout | undefined
  /** Set while a patch is being captured. The engine shrinks the page to the patch during that time. */
  #patch: { isStale: boolean; done: Promise<void> } | undefined
  #patchedAt = 0
  #typedAt = 0
  /** Those of the latest patches, whose pictures can arrive late. */
  #patchedBoxes: Box[] = []
  #screenshots = 0
  #frameSize = { width: 0, height: 0 }
  readonly #session: Session
  readonly #debugger: Pick<PageDebugger, 'session' | 'isInUse'>
  readonly #show: (picture: TakenPicture) => void
  /** Gives the page its size again after the engine has shrunk it for a picture of a part. */
  readonly #restoreSize: () => Promise<void>

  constructor(
    session: Session,
    pageDebugger: Pick<PageDebugger, 'session' | 'isInUse'>,
    show: (picture: TakenPicture) => void,
    restoreSize: () => Promise<void>,
  ) {
    this.#restoreSize = restoreSize
    this.#session = session
    this.#debugger = pageDebugger
    this.#show = show
    session.on('Page.screencastFrame', frame => this.#receive(frame))
  }

  get size() {
    return this.#size
  }

  set size(size: Size & { ratio: number }) {
    this.#size = size
    // The engine does not send a frame after every change of size. A held stream starts again after the key.
    if (!this.#isOn || this.#isHeld) return
    this.setOn(false)
    this.setOn(true)
  }

  /** The focused field, where the next key will appear. */
  set field(field: Field | null) {
    if (this.#field && !isDeepStrictEqual(field?.box, this.#field.box)) this.#movedAt = Date.now() / 1000
    this.#field = field
  }

  setOn(isOn: boolean) {
    if (isOn === this.#isOn) return
    this.#isOn = isOn
    clearTimeout(this.#restTimer)
    this.#lastFrame = undefined
    this.#isHeld = false
    if (isOn) void this.#start()
    else this.#session.send('Page.stopScreencast').catch(() => {})
  }

  /** Pauses the stream before a key is sent, because encoding a whole frame would delay the patch. */
  holdFrames() {
    this.#typedAt = performance.now()
    if (this.#isFrameDue || !this.#fieldBox()) return
    this.#heldSince ||= this.#typedAt
    if (!this.#isHeld) this.#session.send('Page.stopScreencast').catch(() => {})
    this.#isHeld = true
    clearTimeout(this.#heldTimer)
    this.#heldTimer = setTimeout(() => this.#releaseFrames(), hangMs)
  }

  /** A frame of the whole page comes before further patches if the field has moved, and sometimes in long typing. */
  get #isFrameDue() {
    return this.#movedAt > 0 || (this.#heldSince > 0 && performance.now() - this.#heldSince > maxHeldMs)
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
      await this.#session.send('Page.startScreencast', { format: 'jpeg', quality, ...limit })
      if (!this.#isOn || this.#lastFrame) return
      // A page that just came to rest may send no frame at all.
      this.#frameSize = { width, height }
      this.#restLater()
    } catch (error) {
      // There is briefly no active page during a navigation to another site.
      if (!String(error).includes('active page')) return
      await delay(restMs)
      if (this.#isOn && !this.#isHeld) await this.#start()
    }
  }

  /** Captures a patch of the focused field, which shows the typed text sooner than the next frame. */
  async showField(): Promise<void> {
    if (this.#patch) {
      this.#patch.isStale = true
      return
    }
    const box = this.#isFrameDue ? undefined : this.#fieldBox()
    if (box) {
      const patch = { isStale: false, done: this.#showPart(box) }
      this.#patch = patch
      await patch.done
      this.#patch = undefined
      if (patch.isStale) return this.showField()
    }
    if (!this.#isHeld) return
    // Until the page has been drawn at its own size again, a frame would show the field stretched or on black. The
    // engine answers a gesture only after the page was drawn anew, and one of no length sends the page no event.
    const held = this.#heldTimer
    await this.#session.send('Input.synthesizeScrollGesture', { x: 0, y: 0 }).catch(() => {})
    // A later key has a patch of its own and releases the frames after it.
    if (held === this.#heldTimer) this.#releaseFrames()
  }

  /** Returns the area for a patch, or undefined if a patch is not possible or not worthwhile. */
  #fieldBox() {
    // A patch would disturb the scroll position, because the engine briefly shrinks the page to capture it.
    if (!this.#isOn || !this.#field || this.#field.isOnScrollingPage || this.#screenshots) return
    // When a debugger detaches meanwhile, the page itself becomes as small as the patch.
    if (this.#debugger.isInUse) return
    const box = whole(this.#field.box)
    const area = box.width * box.height
    return area && area <= maxPatchArea && !hasSize(box, this.#frameSize) ? box : undefined
  }

  /** The session for screenshots: the one that overrides the page's size, or the override is lost. */
  get #camera() {
    return this.#debugger.session ?? this.#session
  }

  /** True while the page is shrunk to a patch. Mouse events would miss their target then. */
  get isInPart() {
    return this.#patch !== undefined
  }

  async whole() {
    while (this.#patch) await this.#patch.done
  }

  /** Takes a screenshot for a caller of `capture`. A navigation can make an attempt fail or get lost. */
  async screenshot(clip?: Protocol.Page.Viewport): Promise<Uint8Array> {
    this.#screenshots++
    const { size } = this
    try {
      await this.whole()
      for (const pause of screenshotPausesMs) {
        await delay(pause)
        const picture = await Promise.race([
          this.#camera.send('Page.captureScreenshot', { format: 'png', clip }).catch(error => {
            if (pause === screenshotPausesMs.at(-1)) throw error
          }),
          delay(screenshotTimeoutMs, undefined, { ref: false }),
        ])
        if (picture) return picture.data
      }
      throw new Error('The page did not deliver a screenshot in time')
    } finally {
      this.#screenshots--
      if (clip) await this.#keepSize(size)
    }
  }

  async #showPart(box: Box) {
    this.#patchedBoxes = [box, ...this.#patchedBoxes].slice(0, 4)
    const takenAt = Date.now() / 1000
    const { size } = this
    const clip = { ...box, scale: 1 }
    const capture = this.#session.send('Page.captureScreenshot', {
      format: 'jpeg',
      quality: patchQuality,
      clip,
    })
    const picture = await Promise.race([capture, delay(patchTimeoutMs)]).catch(() => undefined)
    await this.#keepSize(picture ? size : undefined)
    this.#patchedAt = takenAt
    if (!picture || !this.#isOn) return
    if (!this.#movedAt) this.#show({ kind: 'patch', data: picture.data, box })
    // The key may have changed more than the field, and a frame does not always follow.
    this.#restLater()
  }

  /** After a picture of a part, the engine returns to the page's size before it, even if that has changed. */
  async #keepSize(before?: Size) {
    if (before !== this.#size) await this.#restoreSize().catch(() => {})
  }

  #receive({ sessionId, data, metadata }: EventOf<'Page.screencastFrame'>) {
    this.#session.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    const { deviceWidth: width, deviceHeight: height, timestamp = 0 } = metadata
    // A screenshot also arrives as a frame, followed by a repeat of the previous frame. Both are dropped.
    if (!this.#isOn || this.#isOfPicture({ width, height })) return
    this.#heldSince = 0
    if (timestamp >= this.#movedAt) this.#movedAt = 0
    if (this.#lastFrame?.equals(data)) return
    this.#lastFrame = data
    this.#frameSize = { width, height }
    const isBehindPatch = timestamp < this.#patchedAt
    this.#show({ kind: 'frame', data, box: { x: 0, y: 0, width, height }, isBehindPatch })
    this.#restLater()
  }

  #isOfPicture({ width, height }: Size) {
    const ratio = this.emulatedRatio ?? 1
    const inPage = { width: width / ratio, height: height / ratio }
    return (
      this.#patchedBoxes.some(part => hasSize(part, { width, height }) || hasSize(part, inPage)) ||
      (ratio !== 1 && hasSize(this.#size, inPage))
    )
  }

  async #showAtRest() {
    const frame = this.#lastFrame
    const patchedAt = this.#patchedAt
    const picture = this.#patch
      ? undefined
      : await this.#camera.send('Page.captureScreenshot', { format: 'png' }).catch(() => undefined)
    if (!this.#isOn || frame !== this.#lastFrame) return
    // If a patch was captured meanwhile or is still being captured after it was given up, the screenshot may show only
    // the field and is taken again.
    const size = picture && sizeOfPng(picture.data, this.#size.ratio)
    const isPart = size && this.#patchedBoxes.some(part => hasSize(part, size))
    if (this.#patch || this.#patchedAt !== patchedAt || isPart) this.#restLater()
    else if (picture) {
      // All further frames are newer than the patch, even if the clock is set back.
      this.#patchedAt = 0
      this.#show({ kind: 'rest', data: picture.data, box: { x: 0, y: 0, ...this.#frameSize } })
    }
  }

  #restLater() {
    const untilTyped = this.#typedAt + typingMs - performance.now()
    clearTimeout(this.#restTimer)
    this.#restTimer = setTimeout(() => void this.#showAtRest(), Math.max(restMs, untilTyped))
  }
}

type Size = Pick<Box, 'width' | 'height'>
/** At a fractional display scale the engine rounds sizes to whole device pixels. */
const hasSize = (a: Size, b: Size) => Math.abs(a.width - b.width) < 1 && Math.abs(a.height - b.height) < 1

const sizeOfPng = (png: Buffer, ratio: number): Size => ({
  width: png.readUInt32BE(16) / ratio,
  height: png.readUInt32BE(20) / ratio,
})

function whole({ x, y, width, height }: Box): Box {
  const left = Math.floor(x)
  const top = Math.floor(y)
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top }
}
