import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { checkBeforeClose } from '../app/close-checks'
import { desktopAPI } from '../bridge'
import { ConfirmDialog } from '../kit/confirm-dialog'
import { useConfirm } from '../kit/use-confirm'

const QUERY_KEY = ['has-scheduled-runs']

/** Asks before the window closes while a scheduled task is running. */
export function ScheduledRunsGuard() {
  const client = useQueryClient()
  const { data: isRunning = false } = useQuery({
    queryKey: QUERY_KEY,
    queryFn: async () => (await desktopAPI.cron.hasRuns()).data ?? false,
  })
  useEffect(
    () => desktopAPI.cron.onRunPhaseChanged(() => void client.invalidateQueries({ queryKey: QUERY_KEY })),
    [client],
  )
  const { confirm, dialogProps } = useConfirm(isRunning)

  useEffect(() => {
    if (!isRunning) return
    return checkBeforeClose(() =>
      confirm({
        title: '定时任务正在执行',
        description: '现在退出会中止它，之后也不会自动补做。已经保存的结果会保留。',
        confirmLabel: '仍然退出',
        cancelLabel: '继续执行',
        variant: 'destructive',
      }),
    )
  }, [isRunning, confirm])

  return <ConfirmDialog {...dialogProps} />
}
