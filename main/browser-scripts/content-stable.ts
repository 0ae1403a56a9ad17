import { fullText } from './_components'
import { findSinceQuestion } from './_conversation'

interface Options {
  selector: string
  /** The texts of matches that belong to earlier parts of the conversation. */
  earlier?: readonly string[]
  stableMs: number
  maxWaitMs: number
}

const POLL_MS = 100

/**
 * Waits until the elements have a text that no longer changes, as when an answer is complete, and returns its length.
 * Returns false if it is still changing at the timeout. Elements that never appeared are an error.
 */
export default async function contentStable({
  selector,
  earlier,
  stableMs,
  maxWaitMs,
}: Options): Promise<number | false> {
  const deadline = performance.now() + maxWaitMs
  let text: string | undefined
  // Adds up the polls, because an answer does not grow while the computer sleeps.
  let unchangedMs = 0
  while (true) {
    // An answer can have several parts, such as the thoughts before it.
    const parts = findSinceQuestion(selector, earlier)
    const now = parts.length ? parts.map(fullText).join('\n') : text
    unchangedMs = now === text ? unchangedMs + POLL_MS : 0
    text = now
    // Pages may show an empty answer, or only a dot, for as long as the platform thinks.
    if (hasWords(text) && unchangedMs >= stableMs) return text!.length
    if (performance.now() >= deadline) break
    await new Promise(resolve => setTimeout(resolve, POLL_MS))
  }
  if (text === undefined) throw new Error(`Element not found: ${selector}`)
  return !hasWords(text) && text.length
}

const hasWords = (text = '') => /[\p{L}\p{N}]/u.test(text)
