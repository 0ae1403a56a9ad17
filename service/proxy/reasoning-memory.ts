const MAX_TOOL_CALLS = 2000

/** The reasoning behind recent tool calls of one caller. */
export interface Reasonings {
  get(toolCallId: string): string | undefined
  remember(toolCallIds: string[], reasoning: string): void
}

/** Keeps the reasoning behind the most recent tool calls, in memory only. */
export class ReasoningMemory {
  readonly #reasonings = new Map<string, string>()

  /** Some servers number their tool calls from zero in every conversation, so callers are kept apart. */
  of(caller: string): Reasonings {
    return {
      get: id => this.#reasonings.get(`${caller} ${id}`),
      remember: (ids, reasoning) => {
        for (const id of ids) this.#set(`${caller} ${id}`, reasoning)
      },
    }
  }

  #set(key: string, reasoning: string) {
    this.#reasonings.delete(key)
    this.#reasonings.set(key, reasoning)
    const [oldest] = this.#reasonings.keys()
    if (this.#reasonings.size > MAX_TOOL_CALLS) this.#reasonings.delete(oldest)
  }
}
