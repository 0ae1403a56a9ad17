import { startTransition, useEffect, useState } from 'react'

/**
 * Returns how many of `total` items to render: `first` at once, then `step` more at a time in the background. A
 * deferred value would insert and lay out all the remaining items in one long task.
 */
export function useGrowingCount(total: number, { first, step }: { first: number; step: number }) {
  const [count, setCount] = useState(first)
  useEffect(() => {
    if (count >= total) return
    const frame = requestAnimationFrame(() => startTransition(() => setCount(count + step)))
    return () => cancelAnimationFrame(frame)
  }, [count, total, step])
  return Math.min(count, total)
}
