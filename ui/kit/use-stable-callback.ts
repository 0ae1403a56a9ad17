import { useCallback, useLayoutEffect, useRef } from 'react'

/** Returns a function that keeps its identity and calls the latest callback. It must not be called during a render. */
export function useStableCallback<Args extends unknown[], Result>(callback: (...args: Args) => Result) {
  const latest = useRef(callback)
  useLayoutEffect(() => {
    latest.current = callback
  })
  return useCallback((...args: Args) => latest.current(...args), [])
}
