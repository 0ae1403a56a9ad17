import { allRoots, findAll, findElement, fullText, isRenderedWithin } from './_components'

/** Tells which parts of a chat page are the conversation. */
export interface Conversation {
  question?: string
  /** Selectors of the answer and its sources. */
  answerSelectors?: readonly string[]
}

/** A part with a field is more than an answer: the whole chat, or a captcha. */
const fields = 'input:not([type="checkbox"]), textarea, [contenteditable="true"]'

/** Reads the page without the words of the conversation, which may mention anything. */
export class PageAroundConversation {
  readonly #parts: Element[]
  /** Found only once, because that takes longer than a search. */
  readonly #roots = [...allRoots()]

  constructor({ question = '', answerSelectors = [] }: Conversation) {
    const answers = answerSelectors.flatMap(findValid).filter(answer => !findElement(fields, answer))
    const parts = [...answers, ...this.#findText(withoutSpaces(question))]
    this.#parts = parts.filter(part => !parts.some(other => other !== part && isRenderedWithin(part, other)))
  }

  /** Returns the smallest elements that contain the whole text, in the page or in one of its components. */
  #findText(text: string) {
    return this.#roots.flatMap(root => [...root.children].flatMap(child => findSmallest(child, text)))
  }

  findAll(selector: string) {
    return this.#roots
      .flatMap(root => [...root.querySelectorAll(selector)])
      .filter(element => !this.#parts.some(part => isRenderedWithin(element, part)))
  }

  /** `read` returns the text of an element with everything in it. */
  textOf<Found extends Element>(element: Found, read: (element: Found) => string) {
    return this.#parts
      .filter(part => isRenderedWithin(part, element))
      .reduce((text, part) => text.replace(read(part as Element as Found), ''), read(element))
  }
}

/**
 * Returns the matches that a question has brought. `earlier` lists the texts of those that were there before, such as a
 * greeting or older answers.
 */
export function findSinceQuestion(selector: string, earlier: readonly string[] = []) {
  const texts = [...earlier]
  return findAll(selector).filter(element => {
    const index = texts.length ? texts.indexOf(fullText(element)) : -1
    if (index >= 0) texts.splice(index, 1)
    return index < 0
  })
}

/** One invalid selector of a workflow must not hide the others. */
export function findValid(selector: string): Element[] {
  try {
    return findAll(selector)
  } catch {
    return []
  }
}

export const withoutSpaces = (text: string) => text.replace(/\s+/g, '')

function findSmallest(root: Element, text: string): Element[] {
  if (!text || !withoutSpaces(root.textContent).includes(text)) return []
  const inner = [...root.children].flatMap(child => findSmallest(child, text))
  return inner.length ? inner : [root]
}
