import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { isDesktopMode } from '../bridge'
import { cronTasksApi } from './cron-tasks-api'

const phaseKey = (threadId: string | null | undefined) => ['cron-run-phase', threadId]

/** Tells whether the conversation's scheduled run is waiting for its turn, and can stop that run. */
export function useCronRunQueuing(threadId: string | null | undefined) {
  const queryClient = useQueryClient()
  const enabled = !!threadId && isDesktopMode()
  const { data } = useQuery({
    queryKey: phaseKey(threadId),
    queryFn: () => cronTasksApi.getCronRunPhase(threadId!),
    enabled,
  })

  useEffect(() => {
    if (!enabled) return
    return cronTasksApi.onCronRunPhaseChanged(async ({ threadId: changed, phase }) => {
      if (changed !== threadId) return
      // A reply that is still on its way may be older than this event.
      await queryClient.cancelQueries({ queryKey: phaseKey(threadId) })
      queryClient.setQueryData(phaseKey(threadId), { phase })
    })
  }, [enabled, threadId, queryClient])

  return {
    queuing: data?.phase === 'queuing',
    phase: data?.phase,
    async stop() {
      // The request shows its own error toast.
      if (threadId) await cronTasksApi.stopCronRun(threadId).catch(() => {})
    },
  }
}
