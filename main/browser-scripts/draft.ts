import { findAll, fullText } from './_components'
import { findValid, withoutSpaces } from './_conversation'
import { textIn } from './_page-text'

export interface Draft {
  /** Whether a field holds the question, which is not sent yet. */
  isTyped: boolean
  /** The texts of the elements that match each of the answer's selectors. */
  texts: Record<string, string[]>
}

const fields = 'input, textarea, [contenteditable]:not([contenteditable="false"])'

/** Describes a chat page on which a question is about to be sent. */
export default function draft({
  question,
  answerSelectors,
}: {
  question: string
  answerSelectors: readonly string[]
}): Draft {
  const typed = withoutSpaces(question)
  return {
    isTyped: findAll(fields).some(field => withoutSpaces(textIn(field)).includes(typed)),
    texts: Object.fromEntries(
      answerSelectors.map(selector => [selector, findValid(selector).map(element => fullText(element))]),
    ),
  }
}
