import type { WindowEvents } from '../../common/ipc/events'
import type { Application } from '../../runtime/types'

/** Sends an event to every window; those without a bridge take no notice. */
export function sendToAllWindows<E extends keyof WindowEvents>(
  application: Pick<Application, 'windows'>,
  event: E,
  value: WindowEvents[E],
) {
  for (const window of application.windows.all()) window.send(event, value)
}
