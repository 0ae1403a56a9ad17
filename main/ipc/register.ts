import type { Handlers, RequestTable } from '../../common/ipc/request'
import type { IpcEvent, IpcRegistry } from '../../runtime/types'
import { checkRateLimit } from '../shell/call-limit'
import { answer } from '../shell/ipc-envelope'

/** Answers every request of the table: call limit, validation, handler, envelope, in this order. */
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
    ipc.handle(channel, options.raw ? run : (event, value) => answer(channel, () => run(event, value)))
  }
}
