import type { ChatIndexEntry } from '../../../common/chat-index'
import { desktopAPI } from '../../bridge'
import { unwrapIpcResult } from '../../requests/ipc-result'
import { inTurn } from '../in-turn'

export const compareChats = (a: ChatIndexEntry, b: ChatIndexEntry) =>
  Date.parse(b.updatedAt) - Date.parse(a.updatedAt) ||
  Date.parse(b.createdAt) - Date.parse(a.createdAt) ||
  a.threadId.localeCompare(b.threadId)

/** An account's file of conversations, with the rows of all its brands. */
export class LocalChatIndexStore {
  readonly #filePath: string

  constructor(accountId: string) {
    this.#filePath = `accounts/${accountId}/chat-index.json`
  }

  load() {
    return inTurn(this.#filePath, () => this.#read())
  }

  /** Returns the rows after the change. Nothing is written when `next` returns the rows that it was given. */
  change(next: (rows: ChatIndexEntry[]) => ChatIndexEntry[]) {
    return inTurn(this.#filePath, async () => {
      const rows = await this.#read()
      const changed = next(rows)
      if (changed !== rows) unwrapIpcResult(await desktopAPI.chatIndex.write(this.#filePath, changed))
      return changed
    })
  }

  async #read(): Promise<ChatIndexEntry[]> {
    const content = unwrapIpcResult(await desktopAPI.chatIndex.read(this.#filePath))
    return Array.isArray(content) ? content : []
  }
}
