const STORAGE_KEY = 'velmora:message_timestamps'

/** Remembers when each message began to arrive, by message id. It survives a page reload but not closing the window. */
class MessageTimeCache {
  #times: Record<string, number> = {}

  constructor() {
    this.#attempt('loaded from', () => {
      this.#times = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? '{}')
    })
  }

  get(messageId: string): number | undefined {
    return this.#times[messageId]
  }

  set(messageId: string, time: number) {
    if (this.#times[messageId] === time) return
    this.#times[messageId] = time
    this.#attempt('saved to', () => sessionStorage.setItem(STORAGE_KEY, JSON.stringify(this.#times)))
  }

  /** Returns the stored time, or stores and returns the given one. */
  getOrSet(messageId: string, time = Date.now()): number {
    const known = this.get(messageId)
    if (known !== undefined) return known
    this.set(messageId, time)
    return time
  }

  clear() {
    this.#times = {}
    this.#attempt('cleared from', () => sessionStorage.removeItem(STORAGE_KEY))
  }

  #attempt(action: string, use: () => void) {
    try {
      use()
    } catch (error) {
      console.warn(`[MessageTimes] Message timestamps could not be ${action} session storage:`, error)
    }
  }
}

export const messageTimeCache = new MessageTimeCache()
