import { randomUUID } from 'node:crypto'

/**
 * A multiple of 3, so that the Base64 of the pieces can be joined. Smaller strings would lie in the engine's heap, which
 * takes longer.
 */
const PIECE_BYTES = 3 * 256 * 1024

/** The key under which a tool's arguments carry their pictures. JSON leaves symbols out. */
export const PICTURES = Symbol('pictures')

/**
 * The pictures of a message. Its texts hold a short mark for each of them until the message is written, because a text
 * of many megabytes would block the main process while it is put together.
 */
export class InlinedPictures {
  readonly #id = randomUUID()
  readonly #pictures: Buffer[] = []

  /** Returns the mark that stands for the picture's Base64. */
  add(picture: Buffer) {
    return `${this.#id}:${this.#pictures.push(picture) - 1};`
  }

  /** Yields the text piece by piece, with the Base64 in the places of the marks. */
  *fillIn(text: string) {
    // The index of a picture follows each stretch of text.
    for (const [position, part] of text.split(new RegExp(`${this.#id}:(\\d+);`)).entries()) {
      if (position % 2 === 0) {
        yield part
        continue
      }
      const picture = this.#pictures[Number(part)]
      for (let start = 0; start < picture.length; start += PIECE_BYTES)
        yield picture.toString('base64', start, start + PIECE_BYTES)
    }
  }
}
