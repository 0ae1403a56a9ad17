import { act, cleanup, fireEvent } from '@testing-library/react'
import type { Mock } from 'vitest'
import { fakeMain } from './testing-bridge'
import { readScreen } from './testing-screen'

/** Buttons behind a dialog cannot be pressed, and those of the page or choice that is shown may do nothing. */
const BUTTONS = `button:enabled:not([inert] *, [aria-hidden=true] *, [aria-current], [role=tab][aria-selected=true],
  [role=radio][aria-checked=true])`

// jsdom has no pointer capture, which a select asks for.
Element.prototype.hasPointerCapture = () => false

/**
 * Returns the buttons that do nothing when they are pressed: the page stays as it is, the main process gets no request,
 * and none of the `outside` functions is called. `show` renders the screen anew for each button.
 */
export async function findDeadButtons(show: () => Promise<unknown>, outside: Mock[] = []) {
  const effects = () =>
    [document.body.innerHTML, fakeMain.requests(), ...outside.map(({ mock }) => mock.calls.length)].join()
  const dead: string[] = []
  for (let index = 0; ; index++) {
    cleanup()
    await show()
    const button = document.querySelectorAll(BUTTONS)[index]
    if (!button) return dead
    const before = effects()
    for (const fire of [fireEvent.pointerDown, fireEvent.mouseDown, fireEvent.click])
      fire(button, { button: 0 })
    await act(async () => {})
    if (effects() === before) dead.push(readScreen(button)[0])
  }
}
