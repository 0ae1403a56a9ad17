interface Options {
  selector: string
  stableMs: number
  maxWaitMs: number
}

/**
 * Waits until the element's text has stopped changing, as when an answer is complete. At the timeout, text that is
 * still changing is accepted, but an element that never appeared is an error.
 */
export default function contentStable({ selector, stableMs, maxWaitMs }: Options): Promise<void> {
  return new Promise((resolve, reject) => {
    let text: string | undefined
    let quiet: number | undefined
    const finish = () => {
      observer.disconnect()
      clearTimeout(quiet)
      clearTimeout(limit)
      if (text === undefined) reject(new Error(`Element not found: ${selector}`))
      else resolve()
    }
    const check = () => {
      const element = document.querySelector(selector)
      if (!element || element.textContent === text) return
      text = element.textContent
      clearTimeout(quiet)
      quiet = window.setTimeout(finish, stableMs)
    }
    const observer = new MutationObserver(check)
    const limit = window.setTimeout(finish, maxWaitMs)
    try {
      observer.observe(document.body, { childList: true, characterData: true, subtree: true })
      check()
    } catch (error) {
      observer.disconnect()
      clearTimeout(limit)
      reject(error)
    }
  })
}
