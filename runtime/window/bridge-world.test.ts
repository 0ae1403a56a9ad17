// @vitest-environment jsdom
import { setImmediate as nextTask } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { BridgeWorld } from './bridge-world'

test.each([
  ['change', [new File(['# 报告'], '报告.md')]],
  ['cancel', []],
])("the engine's file dialog ends with the event %s", async (event, files) => {
  await import('./bridge-world')
  const { chooseFiles } = globalThis as unknown as BridgeWorld
  const click = vi.spyOn(HTMLElement.prototype, 'click').mockReturnValue()
  const onChosen = vi.fn()
  void chooseFiles({ many: true, accept: '.md' }).then(onChosen)
  const input = click.mock.contexts[0] as HTMLInputElement
  click.mockRestore()
  expect(input).toMatchObject({ type: 'file', multiple: true, accept: '.md' })

  Object.defineProperty(input, 'files', { value: files })
  input.dispatchEvent(new Event(event))
  await nextTask()
  expect(onChosen.mock.calls).toEqual([[files]])
})
