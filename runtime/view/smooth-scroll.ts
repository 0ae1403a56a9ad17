import type { WheelTurn } from './messages'

/** Smaller deltas come from a touchpad and are already smooth. */
const notch = 50
const stepMs = 16
/** The share of the remaining distance that each step covers. */
const stepShare = 0.3

/** Animates mouse wheel steps, which the headless engine would apply as jumps. */
export class SmoothScroll {
  #left: WheelTurn | undefined
  #timer: NodeJS.Timeout | undefined
  readonly #move: (turn: WheelTurn) => void

  constructor(move: (turn: WheelTurn) => void) {
    this.#move = move
  }

  turn(turn: WheelTurn) {
    if (!this.#left && Math.max(Math.abs(turn.deltaX), Math.abs(turn.deltaY)) < notch) return this.#move(turn)
    const { deltaX = 0, deltaY = 0 } = this.#left ?? {}
    this.#left = { ...turn, deltaX: deltaX + turn.deltaX, deltaY: deltaY + turn.deltaY }
    if (!this.#timer) this.#step()
  }

  #step() {
    const { deltaX, deltaY, ...place } = this.#left!
    const step = { deltaX: stepOf(deltaX), deltaY: stepOf(deltaY) }
    this.#move({ ...place, ...step })
    const left = { deltaX: deltaX - step.deltaX, deltaY: deltaY - step.deltaY }
    const isDone = !left.deltaX && !left.deltaY
    this.#left = isDone ? undefined : { ...place, ...left }
    this.#timer = isDone ? undefined : setTimeout(() => this.#step(), stepMs)
  }
}

const stepOf = (left: number) => (Math.abs(left) < 4 ? left : Math.round(left * stepShare))
