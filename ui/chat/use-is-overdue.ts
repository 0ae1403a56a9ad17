import { useEffect, useState } from 'react'

const OVERDUE_MS = 10_000

/** Returns true once the wait has lasted unusually long. A change of `attempt` begins a new wait. */
export function useIsOverdue(isWaiting: boolean, attempt: unknown) {
  const [isOverdue, setIsOverdue] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt starts the timer anew
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => setIsOverdue(true), OVERDUE_MS)
    return () => {
      clearTimeout(timer)
      setIsOverdue(false)
    }
  }, [isWaiting, attempt])
  return isOverdue
}
