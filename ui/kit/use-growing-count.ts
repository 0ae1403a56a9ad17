import { useEffect, useState } from 'react'

/**
 * Returns how many of `total` items to render: `step` at first, then `step` more after each frame. A deferred value
 * would insert and lay out all the remaining items in one long task.
 */
export function useGrowingCount(total: number, step: number) {
  const [count, setCount] = useState(step)
  useEffect(() => {
    if (count >= total) return
    const frame = requestAnimationFrame(() => setCount(count + step))
    return () => cancelAnimationFrame(frame)
  }, [count, total, step])
  return Math.min(count, total)
}
