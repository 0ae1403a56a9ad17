import { modifiersOf } from './element-keyboard'
import type { FromElement, MouseAction } from './messages'

const buttons = ['left', 'middle', 'right'] as const
const actions = { mousemove: 'mouseMoved', mousedown: 'mousePressed', mouseup: 'mouseReleased' } as const
const lineHeight = 40
const outside = { x: -1, y: -1 }

/** Forwards mouse events on the canvas, and outside it while a button is held. */
export class Mouse {
  onPress = () => {}
  readonly #send: (message: FromElement) => void

  constructor(canvas: HTMLCanvasElement, send: (message: FromElement) => void) {
    this.#send = send
    canvas.addEventListener('pointerdown', event => canvas.setPointerCapture(event.pointerId))
    for (const [type, action] of Object.entries(actions) as [keyof typeof actions, MouseAction['type']][])
      canvas.addEventListener(type, event => this.#act(action, event))
    // Without this move the last element would keep its hover state.
    canvas.addEventListener('mouseleave', event => event.buttons || this.#act('mouseMoved', event, outside))
    canvas.addEventListener('wheel', event => this.#turn(event), { passive: false })
    canvas.addEventListener('contextmenu', event => event.preventDefault())
  }

  #act(type: MouseAction['type'], event: MouseEvent, { x, y } = { x: event.offsetX, y: event.offsetY }) {
    event.preventDefault()
    // The back and forward buttons would lead to the blank start page, or take the page away from automation.
    if (type !== 'mouseMoved' && event.button >= buttons.length) return
    if (type === 'mousePressed') this.onPress()
    const button =
      type === 'mouseMoved' ? buttons.find((_, i) => event.buttons & [1, 4, 2][i]) : buttons[event.button]
    this.#send({
      type: 'mouse',
      action: {
        type,
        x,
        y,
        button: button ?? 'none',
        buttons: event.buttons,
        clickCount: type === 'mouseMoved' ? 0 : event.detail,
        modifiers: modifiersOf(event),
      },
    })
  }

  #turn(event: WheelEvent) {
    event.preventDefault()
    const unit = [1, lineHeight, innerHeight][event.deltaMode]
    this.#send({
      type: 'wheel',
      turn: {
        x: event.offsetX,
        y: event.offsetY,
        deltaX: event.deltaX * unit,
        deltaY: event.deltaY * unit,
        modifiers: modifiersOf(event),
      },
    })
  }
}
