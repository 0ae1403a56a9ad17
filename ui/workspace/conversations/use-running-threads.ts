import { useEffect, useState } from 'react'
import { agentTransport } from '../../bridge'

/** Returns the threads of all brands that have a run going, each with the id of the run that started last. */
export function useBackgroundRunningThreadIds(): ReadonlyMap<string, string | undefined> {
  const [running, setRunning] = useState(() => new Map<string, string | undefined>())
  useEffect(
    () =>
      agentTransport.onAppEvent((_, event) => {
        if (event.type !== 'ThreadRunChanged') return
        const { threadId, runId, status } = event
        setRunning(before => {
          const next = new Map(before)
          const lastStarted = before.get(threadId)
          if (status === 'started') return next.set(threadId, runId)
          // A replaced run reports its end after the start of the run that replaced it.
          if (runId && lastStarted && runId !== lastStarted) return before
          return next.delete(threadId) ? next : before
        })
      }),
    [],
  )
  return running
}
