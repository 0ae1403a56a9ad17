import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/protocol'
import type { Box, PageReport, Picture } from './messages'

/** A moving page needs no more; at rest it is drawn without loss. */
const quality = 80
const patchQuality = 90
/** The page counts as at rest this long after its last frame. */
const restMs = 150
/** Frames on their way to the window; a slow window gets the newest and misses those before. */
const maxUnseenFrames = 2
/** A field as large as this gains nothing over the next frame. */
const maxPatchArea = 400_000

type Field = PageReport['field']

/** Sends pictures of a page: every change while it moves, a sharp one at rest, and what a key has typed at once. */
export class PageStream {
  /** The field that has the focus: where the next key will show. */
  field: Field = null
  #isOn = false
  #lastFrame = ''
  #unseenFrames = 0
  #held: Picture | undefined
  #restTimer: NodeJS.Timeout | undefined
  #patch: { clip: Protocol.Page.Viewport; isStale: boolean } | undefined
  #patchedAt = 0
  #size = { width: 0, height: 0 }

  constructor(
    private readonly session: Session,
    private readonly show: (picture: Picture) => void,
  ) {
    session.on('Page.screencastFrame', frame => this.#receive(frame))
  }

  setOn(isOn: boolean) {
    if (isOn === this.#isOn) return
    this.#isOn = isOn
    clearTimeout(this.#restTimer)
    this.#lastFrame = ''
    this.#unseenFrames = 0
    this.#held = undefined
    const done = isOn
      ? this.session.send('Page.startScreencast', { format: 'jpeg', quality })
      : this.session.send('Page.stopScreencast')
    done.catch(() => {})
  }

  /** The window has drawn a frame. */
  drawn() {
    this.#unseenFrames = Math.max(0, this.#unseenFrames - 1)
    const picture = this.#held
    this.#held = undefined
    if (picture) this.#send(picture)
  }

  /** Shows what a key press did before the next frame can: a small picture is made faster than a large one. */
  async showField() {
    if (!this.#isOn || !this.field) return
    if (this.#patch) {
      this.#patch.isStale = true
      return
    }
    const { box, scroll } = this.field
    if (!box.width || !box.height || box.width * box.height > maxPatchArea) return
    const clip = { ...whole(box), scale: 1 }
    const patch = { clip: { ...clip, x: clip.x + scroll.x, y: clip.y + scroll.y }, isStale: false }
    this.#patch = patch
    const takenAt = Date.now() / 1000
    const picture = await this.session
      .send('Page.captureScreenshot', { format: 'jpeg', quality: patchQuality, clip: patch.clip })
      .catch(() => undefined)
    this.#patch = undefined
    if (picture && this.#isOn) {
      this.#patchedAt = takenAt
      this.show({ kind: 'patch', data: picture.data, box: whole(box) })
    }
    if (patch.isStale) await this.showField()
  }

  #receive({ sessionId, data, metadata }: Protocol.Page.ScreencastFrameEvent) {
    this.session.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    const { deviceWidth: width, deviceHeight: height, timestamp = 0 } = metadata
    const isOfPatch = this.#patch?.clip.width === width && this.#patch.clip.height === height
    // Taking a picture makes the engine send another frame of what it has sent already.
    if (!this.#isOn || isOfPatch || data === this.#lastFrame) return
    this.#lastFrame = data
    this.#size = { width, height }
    const isBehindPatch = timestamp < this.#patchedAt
    this.#send({ kind: 'frame', data, box: { x: 0, y: 0, width, height }, isBehindPatch })
    clearTimeout(this.#restTimer)
    this.#restTimer = setTimeout(() => void this.#showAtRest(), restMs)
  }

  #send(picture: Picture) {
    if (this.#unseenFrames >= maxUnseenFrames) {
      this.#held = picture
      return
    }
    this.#unseenFrames++
    this.show(picture)
  }

  async #showAtRest() {
    const frame = this.#lastFrame
    const picture = await this.session
      .send('Page.captureScreenshot', { format: 'png' })
      .catch(() => undefined)
    if (picture && this.#isOn && frame === this.#lastFrame)
      this.show({ kind: 'rest', data: picture.data, box: { x: 0, y: 0, ...this.#size } })
  }
}

function whole({ x, y, width, height }: Box): Box {
  const left = Math.floor(x)
  const top = Math.floor(y)
  return { x: left, y: top, width: Math.ceil(x + width) - left, height: Math.ceil(y + height) - top }
}
