import type { Off } from './types'

const tickMs = 5000
const sleptAtLeastMs = 30_000

/** Detects waking from sleep by a long gap between two timer ticks. */
export function onWakeUp(listener: () => void): Off {
  let last = Date.now()
  const timer = setInterval(() => {
    const gap = Date.now() - last
    last += gap
    if (gap > sleptAtLeastMs) listener()
  }, tickMs)
  timer.unref()
  return () => clearInterval(timer)
}
