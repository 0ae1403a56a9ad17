import type { Off, WebView } from '../../runtime/types'
import { log } from '../base/log'

const UNRESPONSIVE_LIMIT_MS = 30_000

export interface PageDeath {
  reason: 'render-process-gone' | 'unresponsive-timeout'
  crashReason: string
  exitCode: number
}

/** Reports when the page's process exits or stays unresponsive for too long. */
export function watchForDeath(view: WebView, onDeath: (death: PageDeath) => void): Off[] {
  let timer: NodeJS.Timeout | undefined
  const stopTimer = () => {
    clearTimeout(timer)
    timer = undefined
  }
  return [
    stopTimer,
    view.on('crashed', ({ reason, exitCode }) => {
      stopTimer()
      onDeath({ reason: 'render-process-gone', crashReason: reason, exitCode })
    }),
    view.on('unresponsive', () => {
      timer ??= setTimeout(
        () => onDeath({ reason: 'unresponsive-timeout', crashReason: 'killed', exitCode: -1 }),
        UNRESPONSIVE_LIMIT_MS,
      ).unref()
    }),
    view.on('responsive', () => {
      if (timer) log.info('[BrowserHost] The page responds again')
      stopTimer()
    }),
  ]
}
