// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { Keyboard } from './element-keyboard'
import type { FromElement } from './messages'

test('a focused view gets every key with its modifiers and text, except those that belong to the window', () => {
  const sent: FromElement[] = []
  const keyboard = new Keyboard(message => sent.push(message))
  document.body.append(keyboard.field)
  const windowKeys: string[] = []
  addEventListener('keydown', ({ key }) => windowKeys.push(key))
  /** Presses a key as the engine does: the character comes with an event of its own. */
  const press = (key: string, keys: KeyboardEventInit = {}, typed = '') => {
    const options = {
      key,
      code: `Key${key.toUpperCase()}`,
      keyCode: 65,
      bubbles: true,
      cancelable: true,
      ...keys,
    }
    keyboard.field.dispatchEvent(new KeyboardEvent('keydown', options))
    if (typed)
      keyboard.field.dispatchEvent(
        new KeyboardEvent('keypress', { ...options, charCode: typed.charCodeAt(0) }),
      )
    keyboard.field.dispatchEvent(new KeyboardEvent('keyup', options))
  }
  const takeSent = () =>
    sent.splice(0).map(message => {
      if (message.type !== 'key') return message
      const { type, key, modifiers, text } = message.press
      return [type, key, modifiers, text].filter(part => part !== undefined).join(' ')
    })

  press('a', {}, 'a')
  expect([takeSent(), windowKeys.splice(0)]).toEqual([[], ['a']])
  keyboard.focus()
  expect(takeSent()).toEqual([{ type: 'focus', hasFocus: true }])
  // This key moved the focus here and is still down.
  press('Enter', { repeat: true })
  expect(takeSent()).toEqual([])
  press('a', {}, 'a')
  // With an input method, the comma key types another character.
  press(',', {}, '，')
  press('ArrowLeft', { altKey: true })
  press('k', { ctrlKey: true, shiftKey: true })
  press('k', { metaKey: true })
  // On many keyboards the @ needs AltGr, which also reports Ctrl and Alt.
  press('@', { ctrlKey: true, altKey: true, modifierAltGraph: true })
  expect(takeSent()).toEqual([
    ...['down a 0 a', 'up a 0 a'],
    ...['down , 0 ，', 'up , 0 ,'],
    ...['down ArrowLeft 1', 'up ArrowLeft 1'],
    ...['down k 10', 'up k 10'],
    ...['down k 4', 'up k 4'],
    ...['down @ 0 @', 'up @ 0 @'],
  ])
  expect(windowKeys).toEqual([])
  press('F6')
  press('+', { ctrlKey: true })
  expect([takeSent(), windowKeys]).toEqual([[], ['F6', '+']])
  keyboard.field.blur()
  expect(takeSent()).toEqual([{ type: 'focus', hasFocus: false }])
})
