import type { WheelTurn } from './messages'

/** A touchpad sends smaller ones, already smooth. */
const notch = 50
const stepMs = 16
/** The part of the way left that one step goes. */
const stepShare = 0.3

/** The notches of a wheel become a glide, as in any other window; the engine would jump. */
export class SmoothScroll {
  #left: WheelTurn | undefined
  #timer: NodeJS.Timeout | undefined

  constructor(private readonly move: (turn: WheelTurn) => void) {}

  turn(turn: WheelTurn) {
    if (!this.#left && Math.max(Math.abs(turn.deltaX), Math.abs(turn.deltaY)) < notch) return this.move(turn)
    const { deltaX = 0, deltaY = 0 } = this.#left ?? {}
    this.#left = { ...turn, deltaX: deltaX + turn.deltaX, deltaY: deltaY + turn.deltaY }
    if (!this.#timer) this.#step()
  }

  #step() {
    const { deltaX, deltaY, ...place } = this.#left!
    const step = { deltaX: stepOf(deltaX), deltaY: stepOf(deltaY) }
    this.move({ ...place, ...step })
    const left = { deltaX: deltaX - step.deltaX, deltaY: deltaY - step.deltaY }
    const isDone = !left.deltaX && !left.deltaY
    this.#left = isDone ? undefined : { ...place, ...left }
    this.#timer = isDone ? undefined : setTimeout(() => this.#step(), stepMs)
  }
}

const stepOf = (left: number) => (Math.abs(left) < 4 ? left : Math.round(left * stepShare))
