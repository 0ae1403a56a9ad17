// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { watchVisibility } from './element-visibility'

test('an element that comes into sight is reported even if the engine never reports what covers it', () => {
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(
        readonly report: (entries: object[]) => void,
        readonly options?: { trackVisibility: boolean },
      ) {}
      observe = () => this.options?.trackVisibility || this.report([{ isIntersecting: true }])
      disconnect() {}
    },
  )
  document.body.innerHTML = '<p style="background: white"></p><div><div inert></div></div>'
  const [below, parent] = document.body.children
  // The engine leaves out elements that take no input.
  document.elementsFromPoint = () => [parent, below, document.body]
  const changes: boolean[] = []
  const stop = watchVisibility(parent.firstElementChild as HTMLElement, isSeen => changes.push(isSeen))
  stop()
  expect(changes).toEqual([true])
})
