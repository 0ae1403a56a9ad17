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
  document.elementsFromPoint = () => [document.body]
  const changes: boolean[] = []
  const stop = watchVisibility(document.body, isSeen => changes.push(isSeen))
  stop()
  expect(changes).toEqual([true])
})
