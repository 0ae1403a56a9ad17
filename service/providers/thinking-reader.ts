const OPENING = '<think>'
const CLOSING = '</think>'

/** A message of a model, or a streamed piece of it. */
interface Piece {
  content?: string | null
  reasoning_content?: string | null
  /** What some servers call `reasoning_content`. */
  reasoning?: string | null
}

/**
 * Finds the thinking in a message that arrives in pieces. Some servers leave it at the start of the answer, between
 * tags. What may be the beginning of a tag is held back until the next piece decides.
 */
export class ThinkingReader {
  #state: 'start' | 'thinking' | 'answer' = 'start'
  #held = ''

  /**
   * Returns the fields that the piece should have. An empty `reasoning_content` says that the model thought without a
   * word, and none that it didn't think. Servers check this when the answer comes back to them.
   */
  read(piece: Piece, isLast: boolean): { content: string; reasoning_content?: string } {
    const [thinking, content] = this.#separate(piece.content ?? '', isLast)
    const { reasoning_content, reasoning } = piece
    return {
      content,
      reasoning_content:
        reasoning_content || reasoning || thinking || (reasoning_content ?? reasoning ?? undefined),
    }
  }

  #separate(piece: string, isLast: boolean): [thinking: string, answer: string] {
    const text = this.#held + piece
    this.#held = ''
    if (this.#state === 'answer') return ['', text]

    if (this.#state === 'start') {
      const start = text.trimStart()
      if (!isLast && start !== OPENING && OPENING.startsWith(start)) {
        this.#held = text
        return ['', '']
      }
      this.#state = start.startsWith(OPENING) ? 'thinking' : 'answer'
      return this.#separate(this.#state === 'thinking' ? start.slice(OPENING.length) : text, isLast)
    }

    const end = text.indexOf(CLOSING)
    if (end >= 0) {
      this.#state = 'answer'
      return [text.slice(0, end), text.slice(end + CLOSING.length)]
    }
    const tagStart = isLast ? -1 : text.lastIndexOf('<')
    const isTag = tagStart >= 0 && CLOSING.startsWith(text.slice(tagStart))
    if (isTag) this.#held = text.slice(tagStart)
    return [isTag ? text.slice(0, tagStart) : text, '']
  }
}
