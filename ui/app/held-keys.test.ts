// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { actOncePerHeldKey } from './held-keys'

actOncePerHeldKey()

test.each([
  ['<button>终止任务</button>', 'Enter', ['first']],
  ['<div role=menuitem>退出登录</div>', 'Enter', ['first']],
  ['<input>', 'Enter', ['first']],
  ['<div role=textbox contenteditable>正文</div>', 'Escape', ['first']],
  ['<div role=textbox contenteditable>正文</div>', 'Enter', ['first', 'repeated']],
  ['<button>下一个</button>', 'ArrowDown', ['first', 'repeated']],
])('%s gets a held %s key: %j', (control, key, received) => {
  document.body.innerHTML = control
  const heard: string[] = []
  document.body.onkeydown = ({ repeat }) => void heard.push(repeat ? 'repeated' : 'first')
  const prevented = [false, true].map(repeat => {
    const press = new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true })
    return !document.body.firstElementChild!.dispatchEvent(press)
  })
  expect([heard, prevented]).toEqual([received, [false, received.length === 1]])
})
