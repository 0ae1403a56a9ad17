import { setTimeout as sleep } from 'node:timers/promises'
import { ModelError } from './model-request'
import { ProviderPace } from './provider-pace'

/**
 * Some requests are refused as too fast whenever they come, such as one with more words than the account may send in a
 * minute. After each refusal they let others pass for longer, and after so many they fail.
 */
const MOST_REFUSALS = 10

interface SenderOptions {
  /** Aborted when nobody needs the replies any more. Requests that are still waiting then leave the queue. */
  signal?: AbortSignal
  /** How long the requests may take together. Waiting in the queue doesn't count. */
  limitMs?: number
  /** The agent's requests go first. Each stays active until `signal` aborts, because its reply is streamed. */
  isAgent?: boolean
}

interface Target {
  address: string
  key: string
}

/** Sends the requests that belong together, such as those of one question. */
export interface Sender {
  /**
   * Makes the request when its turn has come, and again whenever the provider refuses it as too fast. Its signal aborts
   * with a TimeoutError when the sender's time is up.
   */
  send<T>(target: Target, request: (signal: AbortSignal) => Promise<T>): Promise<T>
}

/** One queue for each provider and key, through which all requests go. */
export class RequestQueues {
  readonly #queues = new Map<string, RequestQueue>()
  #senders = 0

  constructor(private readonly minuteMs: number) {}

  openSender({ signal, limitMs = Infinity, isAgent = false }: SenderOptions): Sender {
    // What has begun goes before what came later, so that a question with several requests gets finished.
    const rank = isAgent ? 0 : ++this.#senders
    let leftMs = limitMs
    const inTime = async <T>(request: (signal: AbortSignal) => Promise<T>) => {
      const startedAt = performance.now()
      const timeout = Number.isFinite(leftMs) ? [AbortSignal.timeout(Math.max(Math.ceil(leftMs), 0))] : []
      try {
        return await request(AbortSignal.any([...timeout, ...(signal ? [signal] : [])]))
      } finally {
        leftMs -= performance.now() - startedAt
      }
    }
    return {
      send: (target, request) =>
        this.#queueOf(target).send(() => inTime(request), { rank, signal, isStreamed: isAgent }),
    }
  }

  #queueOf({ address, key }: Target) {
    const { host } = new URL(address)
    const name = `${host} ${key}`
    const queue = this.#queues.get(name) ?? new RequestQueue(host, new ProviderPace(this.minuteMs))
    this.#queues.set(name, queue)
    return queue
  }
}

interface Place {
  /** Lower ranks go first. */
  rank: number
  signal?: AbortSignal
  isStreamed: boolean
}

interface WaitingRequest {
  rank: number
  start(): void
  fail(reason: ModelError): void
}

class RequestQueue {
  #waiting: WaitingRequest[] = []
  #active = 0
  #timer?: NodeJS.Timeout

  constructor(
    private readonly host: string,
    private readonly pace: ProviderPace,
  ) {}

  async send<T>(request: () => Promise<T>, place: Place): Promise<T> {
    let refusals = 0
    for (let refusal: ModelError | undefined; ; ) {
      await this.#turn(place, refusal)
      let staysUntil: AbortSignal | undefined
      try {
        const reply = await request()
        this.pace.noteAccepted()
        if (place.isStreamed) staysUntil = place.signal
        return reply
      } catch (error) {
        if (!(error instanceof ModelError && error.asksToRepeat)) throw error
        refusal = error
        const refusesAll = !this.pace.noteRefused(error, this.#active - 1)
        if (refusesAll) for (const { fail } of this.#waiting.splice(0)) fail(error)
        if (refusesAll || ++refusals === MOST_REFUSALS) throw error
      } finally {
        if (staysUntil && !staysUntil.aborted) staysUntil.addEventListener('abort', this.#end, { once: true })
        else this.#end()
      }
      const pauseMs = this.pace.pauseMs(refusals)
      await sleep(pauseMs, undefined, { signal: place.signal, ref: false }).catch(() => {})
    }
  }

  readonly #end = () => {
    this.#active--
    this.#startNext()
  }

  async #turn({ rank, signal }: Place, refusal?: ModelError) {
    const reason = refusal ?? new ModelError('time_out', `还没有轮到向 ${this.host} 提问`)
    if (signal?.aborted) throw reason
    const { promise, resolve: start, reject: fail } = Promise.withResolvers<void>()
    const request: WaitingRequest = { rank, start, fail }
    const leave = () => {
      this.#waiting = this.#waiting.filter(other => other !== request)
      fail(reason)
    }
    const next = this.#waiting.findIndex(other => other.rank > rank)
    this.#waiting.splice(next < 0 ? this.#waiting.length : next, 0, request)
    signal?.addEventListener('abort', leave)
    this.#startNext()
    return promise.finally(() => signal?.removeEventListener('abort', leave))
  }

  #startNext() {
    clearTimeout(this.#timer)
    while (this.#waiting.length) {
      const waitMs = this.pace.waitMs(this.#active)
      if (waitMs > 0) {
        if (waitMs < Infinity) this.#timer = setTimeout(() => this.#startNext(), waitMs).unref()
        return
      }
      this.#active++
      this.pace.noteSent()
      this.#waiting.shift()!.start()
    }
  }
}
