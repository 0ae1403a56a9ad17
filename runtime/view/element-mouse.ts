import { modifiersOf } from './element-keyboard'
import type { FromElement, MouseAction } from './messages'

const buttons = ['left', 'middle', 'right'] as const
const actions = { mousemove: 'mouseMoved', mousedown: 'mousePressed', mouseup: 'mouseReleased' } as const
const lineHeight = 40
const outside = { x: -1, y: -1 }

/** Hands on what the mouse does on the picture, and beyond it while a button is held. */
export class Mouse {
  onPress = () => {}

  constructor(
    canvas: HTMLCanvasElement,
    private readonly tell: (message: FromElement) => void,
  ) {
    canvas.addEventListener('pointerdown', event => canvas.setPointerCapture(event.pointerId))
    for (const [type, action] of Object.entries(actions) as [keyof typeof actions, MouseAction['type']][])
      canvas.addEventListener(type, event => this.#act(action, event))
    // What lies under the pointer would stay marked.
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
    this.tell({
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
    this.tell({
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
