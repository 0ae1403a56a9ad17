import type { Handlers, RequestTable } from '../../common/ipc/request'
import { requests } from '../../common/ipc/requests'
import type { IpcEvent, IpcRegistry } from '../../runtime/types'
import { checkRateLimit } from './call-limit'
import { runInEnvelope } from './ipc-envelope'

/**
 * Registers every request of the table. Each call passes the rate limit, validation and handler, then gets its
 * envelope.
 */
export function registerRequests<T extends RequestTable>(
  ipc: Pick<IpcRegistry, 'handle'>,
  table: T,
  handlers: Handlers<T, IpcEvent>,
) {
  for (const [channel, { input, options }] of Object.entries(table)) {
    const handler = handlers[channel] as (input: unknown, event: IpcEvent) => unknown
    const run = (event: IpcEvent, value: unknown) => {
      if (options.perMinute) checkRateLimit(channel, options.perMinute)
      return handler(input.parse(value), event)
    }
    ipc.handle(channel, options.raw ? run : (event, value) => runInEnvelope(channel, () => run(event, value)))
  }
}

/** Returns the channels of the bridge that have no handler. */
export function unhandledChannels(ipc: Pick<IpcRegistry, 'isHandled'>): string[] {
  return Object.keys(requests).filter(channel => !ipc.isHandled(channel))
}
