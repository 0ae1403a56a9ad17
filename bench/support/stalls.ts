/** Runs the work and describes how long it took and how long it held the event loop at most. */
export async function timeWithStall(work: () => Promise<unknown>): Promise<string> {
  const start = performance.now()
  let lastTick = start
  let longest = 0
  const tick = () => {
    longest = Math.max(longest, performance.now() - lastTick)
    lastTick = performance.now()
  }
  const timer = setInterval(tick, 1)
  try {
    await work()
  } finally {
    clearInterval(timer)
  }
  tick()
  return `${(performance.now() - start).toFixed(0)} ms, longest stall ${longest.toFixed(0)} ms`
}
