import { setTimeout as sleep } from 'node:timers/promises'
import { failure, type Reply, ServiceError } from './call'

/** An injected failure of an endpoint. With only `delayMs`, the endpoint replies normally but late. */
export interface Fault {
  delayMs?: number
  /** Refuses with this status, `code` and `message`. */
  status?: number
  code?: string
  message?: string
  /** Sends this text instead of the handler's reply. */
  body?: string
  /** Runs the handler, sends half of its reply, or a streamed one's first pieces, and drops the connection. */
  breakOff?: boolean
  /** The number of calls that fail. By default they fail until the fault is removed. */
  times?: number
}

const STREAMED_PIECES = 3

/** Faults that tests inject from inside the process. They cannot be set over HTTP. */
export class Misbehaviour {
  readonly #faults = new Map<string, Fault>()

  /** Injects a fault into a route such as "GET /api/v1/brands". Returns a function that removes it. */
  set(route: string, fault: Fault) {
    this.#faults.set(route, { ...fault })
    return () => void this.#faults.delete(route)
  }

  async around(route: string, handle: () => Reply | Promise<Reply>): Promise<Reply> {
    const fault = this.#faults.get(route)
    if (!fault) return handle()
    if (fault.times !== undefined && --fault.times <= 0) this.#faults.delete(route)

    const { delayMs, status, code = 'injected', message = '测试用的故障', body, breakOff } = fault
    if (delayMs) await sleep(delayMs)
    if (body !== undefined) return { status: status ?? 200, headers: {}, body }
    if (status) return failure(new ServiceError(status, code, message))
    const reply = await handle()
    return breakOff ? { ...reply, body: half(reply) } : reply
  }
}

async function* half({ body }: Reply) {
  let sent = 0
  if (typeof body === 'string' || Buffer.isBuffer(body)) yield body.slice(0, Math.ceil(body.length / 2))
  else
    for await (const piece of body) {
      if (sent++ === STREAMED_PIECES) break
      yield piece
    }
  throw new Error('broken off on purpose')
}
