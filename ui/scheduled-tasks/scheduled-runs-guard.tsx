import { useEffect } from 'react'
import { checkBeforeClose } from '../app/close-checks'
import { desktopAPI } from '../bridge'
import { ConfirmDialog } from '../kit/confirm-dialog'
import { useConfirm } from '../kit/use-confirm'

/** Asks before the window closes while a scheduled task is running. */
export function ScheduledRunsGuard() {
  const { confirm, dialogProps } = useConfirm()

  useEffect(
    () =>
      checkBeforeClose(async () => {
        const { data: isRunning } = await desktopAPI.cron.hasRuns()
        if (!isRunning) return true
        return confirm({
          title: '定时任务正在执行',
          description: '现在退出会中止它，之后也不会自动补做。已经保存的结果会保留。',
          confirmLabel: '仍然退出',
          cancelLabel: '继续执行',
          variant: 'destructive',
        })
      }),
    [confirm],
  )

  return <ConfirmDialog {...dialogProps} />
}
