import { findElement, fullText } from './_components'

interface Options {
  selector: string
  stableMs: number
  maxWaitMs: number
}

const POLL_MS = 100

/**
 * Waits until the element has a text that no longer changes, as when an answer is complete. Returns false if it is still
 * changing at the timeout. An element that never appeared is an error.
 */
export default async function contentStable({ selector, stableMs, maxWaitMs }: Options): Promise<boolean> {
  const deadline = performance.now() + maxWaitMs
  let text: string | undefined
  // Adds up the polls, because an answer does not grow while the computer sleeps.
  let unchangedMs = 0
  while (true) {
    const element = findElement(selector)
    const now = element ? fullText(element) : text
    unchangedMs = now === text ? unchangedMs + POLL_MS : 0
    text = now
    // Pages may show an empty answer for as long as the platform thinks.
    if (text?.trim() && unchangedMs >= stableMs) return true
    if (performance.now() >= deadline) break
    await new Promise(resolve => setTimeout(resolve, POLL_MS))
  }
  if (text === undefined) throw new Error(`Element not found: ${selector}`)
  return !text.trim()
}
