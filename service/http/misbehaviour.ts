import { setTimeout as sleep } from 'node:timers/promises'
import { failure, type Reply, ServiceError } from './call'

/** How an endpoint fails on purpose. Without any field but `delayMs` it answers properly, only late. */
export interface Fault {
  delayMs?: number
  /** Refuses with this status, `code` and `message`. */
  status?: number
  code?: string
  message?: string
  /** Answers this text instead of its own reply. */
  body?: string
  /** Does its work, sends half of the reply and drops the connection. */
  breakOff?: boolean
  /** How many calls it lasts; otherwise until it is ended. */
  times?: number
}

/** Faults that tests set from inside the process; nothing reachable over HTTP can. */
export class Misbehaviour {
  private readonly faults = new Map<string, Fault>()

  /** The route as its table names it, such as "GET /api/v1/brands". Returns the way to end it. */
  set(route: string, fault: Fault) {
    this.faults.set(route, { ...fault })
    return () => void this.faults.delete(route)
  }

  async around(route: string, handle: () => Reply | Promise<Reply>): Promise<Reply> {
    const fault = this.faults.get(route)
    if (!fault) return handle()
    if (fault.times !== undefined && --fault.times <= 0) this.faults.delete(route)

    const { delayMs, status, code = 'injected', message = '测试用的故障', body, breakOff } = fault
    if (delayMs) await sleep(delayMs)
    if (body !== undefined) return { status: status ?? 200, headers: {}, body }
    if (status) return failure(new ServiceError(status, code, message))
    const reply = await handle()
    return breakOff ? { ...reply, body: half(reply) } : reply
  }
}

async function* half({ body }: Reply) {
  if (typeof body === 'string' || Buffer.isBuffer(body)) yield body.slice(0, Math.ceil(body.length / 2))
  throw new Error('broken off on purpose')
}
