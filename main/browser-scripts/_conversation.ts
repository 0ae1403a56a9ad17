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

  constructor({ question = '', answerSelectors = [] }: Conversation) {
    const answers = answerSelectors.flatMap(findAll).filter(answer => !answer.querySelector(fields))
    const parts = [...answers, ...findSmallest(document.body, withoutSpaces(question))]
    this.#parts = parts.filter(part => !parts.some(other => other !== part && other.contains(part)))
  }

  findAll(selector: string) {
    return [...document.querySelectorAll(selector)].filter(
      element => !this.#parts.some(part => part.contains(element)),
    )
  }

  /** `read` returns the text of an element with everything in it. */
  textOf<Found extends Element>(element: Found, read: (element: Found) => string) {
    return this.#parts
      .filter(part => element.contains(part))
      .reduce((text, part) => text.replace(read(part as Element as Found), ''), read(element))
  }
}

/** One invalid selector of a workflow must not hide the others. */
function findAll(selector: string): Element[] {
  try {
    return [...document.querySelectorAll(selector)]
  } catch {
    return []
  }
}

const withoutSpaces = (text: string) => text.replace(/\s+/g, '')

/** Returns the smallest elements that contain the whole text. */
function findSmallest(root: Element | null, text: string): Element[] {
  if (!text || !root || !withoutSpaces(root.textContent).includes(text)) return []
  const inner = [...root.children].flatMap(child => findSmallest(child, text))
  return inner.length ? inner : [root]
}
