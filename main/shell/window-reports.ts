import type { Track } from '../../common/usage-events'
import type { Application, AppWindow } from '../../runtime/types'
import { log } from '../base/log'

const REPORT_DELAY_MS = 500

/** Reports the main window's state changes, its focus and crashes of its page. */
export function reportWindowUse(application: Application, window: AppWindow, track: Track) {
  window.on('pageGone', ({ reason, exitCode }) => {
    log.error(`[Renderer gone] reason: ${reason}, exitCode: ${exitCode}`)
    track('sys_process_crash', {
      target_process: 'renderer',
      exit_code: exitCode,
      termination_reason: reason,
    })
  })

  const state = reportLast((action: string) => {
    if (!window.isDestroyed) track('sys_window_state_change', { action, is_fullscreen: window.isFullScreen })
  })
  window.on('minimize', () => state.report('minimize'))
  window.on('maximize', () => state.report('maximize'))
  window.on('unmaximize', () => state.report('restore'))
  window.on('restore', () => state.report('restore'))

  let lastActive = Date.now()
  const activation = reportLast((type: 'focus' | 'blur' | 'activate') => {
    if (type === 'blur') return track('sys_app_activation_change', { event_type: type })
    const seconds = Math.round((Date.now() - lastActive) / 1000)
    lastActive = Date.now()
    track('sys_app_activation_change', { event_type: type, time_since_last_active_sec: seconds })
  })
  window.on('focus', () => activation.report('focus'))
  window.on('blur', () => activation.report('blur'))
  const stopListening = application.on('activate', () => activation.report('activate'))

  window.on('closed', () => {
    state.cancel()
    activation.cancel()
    stopListening()
  })
}

/** Debounces the reports, so that only the last value of a burst is sent. */
function reportLast<T>(send: (value: T) => void) {
  let timer: NodeJS.Timeout | undefined
  const cancel = () => clearTimeout(timer)
  return {
    report(value: T) {
      cancel()
      timer = setTimeout(send, REPORT_DELAY_MS, value)
    },
    cancel,
  }
}
