interface Options {
  selector: string
  stableMs: number
  maxWaitMs: number
}

/**
 * Waits until the element's text has stopped changing, as when an answer is complete. Returns false if it is still
 * changing at the timeout. An element that never appeared is an error.
 */
export default function contentStable({ selector, stableMs, maxWaitMs }: Options): Promise<boolean> {
  return new Promise((resolve, reject) => {
    let text: string | undefined
    let quiet: number | undefined
    const finish = (isStable: boolean) => {
      observer.disconnect()
      clearTimeout(quiet)
      clearTimeout(limit)
      if (text === undefined) reject(new Error(`Element not found: ${selector}`))
      else resolve(isStable)
    }
    const check = () => {
      const element = document.querySelector(selector)
      if (!element || element.textContent === text) return
      text = element.textContent
      clearTimeout(quiet)
      quiet = window.setTimeout(finish, stableMs, true)
    }
    const observer = new MutationObserver(check)
    const limit = window.setTimeout(finish, maxWaitMs, false)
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
