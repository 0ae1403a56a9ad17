import type { WindowEvents } from '../../common/ipc/events'
import type { Application, AppWindow } from '../../runtime/types'

/** Sends a declared event to one window. Does nothing when there is no window. */
export function sendToWindow<E extends keyof WindowEvents>(
  window: Pick<AppWindow, 'send'> | undefined,
  event: E,
  value: WindowEvents[E],
) {
  window?.send(event, value)
}

/** Sends a declared event to every window. Windows without a bridge ignore it. */
export function sendToAllWindows<E extends keyof WindowEvents>(
  application: Pick<Application, 'windows'>,
  event: E,
  value: WindowEvents[E],
) {
  for (const window of application.windows.all()) sendToWindow(window, event, value)
}

/** What a service is given to send events to every window. */
export type Broadcast = <E extends keyof WindowEvents>(event: E, value: WindowEvents[E]) => void
