const OPENING = '<think>'
const CLOSING = '</think>'

/**
 * Separates the thinking that some servers leave at the start of an answer, between tags. Takes the answer in pieces and
 * holds back what may be the beginning of a tag until the next piece decides.
 */
export class ThinkingTags {
  #state: 'start' | 'thinking' | 'answer' = 'start'
  #held = ''

  separate(piece: string, isLast: boolean): { reasoning: string; content: string } {
    const text = this.#held + piece
    this.#held = ''
    if (this.#state === 'answer') return { reasoning: '', content: text }

    if (this.#state === 'start') {
      const start = text.trimStart()
      if (!isLast && start !== OPENING && OPENING.startsWith(start)) {
        this.#held = text
        return { reasoning: '', content: '' }
      }
      this.#state = start.startsWith(OPENING) ? 'thinking' : 'answer'
      return this.separate(this.#state === 'thinking' ? start.slice(OPENING.length) : text, isLast)
    }

    const end = text.indexOf(CLOSING)
    if (end >= 0) {
      this.#state = 'answer'
      return { reasoning: text.slice(0, end), content: text.slice(end + CLOSING.length) }
    }
    const tagStart = isLast ? -1 : text.lastIndexOf('<')
    const isTag = tagStart >= 0 && CLOSING.startsWith(text.slice(tagStart))
    if (isTag) this.#held = text.slice(tagStart)
    return { reasoning: isTag ? text.slice(0, tagStart) : text, content: '' }
  }
}
