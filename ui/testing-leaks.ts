// Finds what a screen leaves running. Importing it begins to record, so import it before the code under test. The fake
// bridge itself checks for events of the main process that are still listened to.
import { vi } from 'vitest'

const live = new Map<string, number>()
const count = (type: string, change: number) => live.set(type, (live.get(type) ?? 0) + change)

for (const target of [window, document]) {
  const known = new Map<unknown, Set<string>>()
  const { addEventListener, removeEventListener } = target
  const keyOf = (type: string, options: unknown) =>
    `${type} ${typeof options === 'object' ? !!(options as AddEventListenerOptions | null)?.capture : !!options}`
  function forget(type: string, listener: unknown, options: unknown) {
    if (known.get(listener)?.delete(keyOf(type, options))) count(type, -1)
  }
  target.addEventListener = function (this: typeof target, type: string, listener: any, options?: any) {
    const keys = known.get(listener) ?? new Set()
    known.set(listener, keys)
    if (listener && !options?.signal?.aborted && !keys.has(keyOf(type, options))) {
      keys.add(keyOf(type, options))
      count(type, 1)
      options?.signal?.addEventListener('abort', () => forget(type, listener, options))
    }
    addEventListener.call(this, type, listener, options)
  } as typeof addEventListener
  target.removeEventListener = function (this: typeof target, type: string, listener: any, options?: any) {
    forget(type, listener, options)
    removeEventListener.call(this, type, listener, options)
  } as typeof removeEventListener
}

globalThis.ResizeObserver = class {
  #targets = new Set<Element>()
  observe(target: Element) {
    if (!this.#targets.has(target)) count('resize observer', 1)
    this.#targets.add(target)
  }
  unobserve(target: Element) {
    if (this.#targets.delete(target)) count('resize observer', -1)
  }
  disconnect() {
    for (const target of this.#targets) this.unobserve(target)
  }
}

/** Returns how many listeners each event of the window has, and how many observers and fake timers there are. */
const whatRuns = () => ({
  ...Object.fromEntries([...live].filter(([, listeners]) => listeners > 0).sort()),
  timers: vi.isFakeTimers() ? vi.getTimerCount() : 0,
})

/** Returns what still runs after the second of two equal visits to a screen but did not after the first. */
export async function findLeaks(visit: () => Promise<void>) {
  await visit()
  const before: Record<string, number> = whatRuns()
  await visit()
  return Object.entries(whatRuns()).filter(([name, times]) => times > (before[name] ?? 0))
}
