import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { type InlinedPictures, PICTURES } from './inlined-pictures'

/** Writes messages with pictures without blocking the main process. */
export class PublishTransport extends StdioClientTransport {
  #lastMessage = Promise.resolve()

  override send(message: JSONRPCMessage) {
    // Another message must not get between the pieces of this one.
    this.#lastMessage = this.#lastMessage.then(() => this.#write(message))
    return this.#lastMessage
  }

  async #write(message: JSONRPCMessage) {
    const text = `${JSON.stringify(message)}\n`
    const { params } = message as { params?: { arguments?: { [PICTURES]?: InlinedPictures } } }
    for (const piece of params?.arguments?.[PICTURES]?.fillIn(text) ?? [text]) {
      const input = this['_process']?.stdin
      if (!input) throw new Error('Not connected')
      // Once the server has ended, nobody waits for this any more: the client has rejected all calls.
      if (!input.write(piece)) await new Promise(resolve => input.once('drain', resolve))
    }
  }
}
