import type { Cancellable, Off } from './types'

/** The arguments of `emit`: none if the event has no value other than `preventDefault`. */
type Given<Events, E extends keyof Events> = Events[E] extends undefined
  ? []
  : Events[E] extends Cancellable
    ? Cancellable extends Events[E]
      ? []
      : [value: Omit<Events[E], keyof Cancellable>]
    : [value: Events[E]]

export class Emitter<Events> {
  readonly #listeners = new Map<keyof Events, Set<(value: any) => void>>()

  on<E extends keyof Events>(event: E, listener: (value: Events[E]) => void): Off {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  emit<E extends keyof Events>(event: E, ...[value]: Given<Events, E>) {
    for (const listener of [...(this.#listeners.get(event) ?? [])])
      try {
        listener(value)
      } catch (error) {
        // Rethrown as an uncaught error, so that the remaining listeners still run.
        queueMicrotask(() => {
          throw error
        })
      }
  }

  /** Returns false if a listener cancelled the event. */
  ask<E extends keyof Events>(event: E, ...[value]: Given<Events, E>): boolean {
    let isCancelled = false
    const cancellable = {
      ...value,
      preventDefault: () => {
        isCancelled = true
      },
    }
    this.emit(event, ...([cancellable] as unknown as Given<Events, E>))
    return !isCancelled
  }
}
