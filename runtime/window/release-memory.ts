const calmAfterMs = 1000
const pauseMs = 15_000

/**
 * Makes the engine give back the memory of discarded elements, which it otherwise does only after a long rest. The page
 * stops for up to a tenth of a second meanwhile, so this waits for a moment after some activity. Returns the function
 * that reports activity; the user's input is noticed by itself.
 */
export function releaseMemoryInCalmMoments() {
  let lastActivity = 0
  let lastRelease = 0
  const noticeActivity = () => {
    lastActivity = performance.now()
  }
  for (const event of ['keydown', 'pointerdown', 'pointermove', 'wheel'])
    addEventListener(event, noticeActivity, { capture: true, passive: true })
  setInterval(() => {
    const now = performance.now()
    const isDue = lastActivity > lastRelease && now - lastRelease > pauseMs
    if (!isDue || now - lastActivity < calmAfterMs) return
    lastRelease = now
    // Any other flavor frees the elements but keeps most of their memory.
    gc?.({ type: 'major', execution: 'async', flavor: 'last-resort' })
  }, calmAfterMs)
  return noticeActivity
}
