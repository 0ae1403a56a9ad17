import { AppError } from '../../common/app-error'

const MOST_REPEATS = 3
/** A server that ends its response improperly, perhaps after a complete answer, causes other errors. */
const lostConnection =
  /ERR_(INTERNET_DISCONNECTED|NETWORK_CHANGED|NETWORK_IO_SUSPENDED|CONNECTION_RESET|CONNECTION_ABORTED|HTTP2_PING_FAILED|TIMED_OUT)/

/** Tells from the page's network events whether the answer to a question may still be arriving. */
export class AnswerResponses {
  /** The open responses, each with the number of pieces that have arrived. */
  readonly #open = new Map<string, number>()
  /** The requests that can have sent the question. */
  readonly #posts = new Set<string>()
  /** The most pieces in which the response to one of them has arrived completely. */
  #mostPieces = 0
  #repeats = 0
  #reportLoss = (_: AppError) => {}
  readonly lost = new Promise<never>((_, reject) => (this.#reportLoss = reject))
  onEnd = () => {}

  constructor() {
    // The connection may be lost while nobody waits for the answer.
    this.lost.catch(() => {})
  }

  end() {
    this.onEnd()
    this.onEnd = () => {}
  }

  /** Called when a new document has replaced the one that received the responses. */
  forget() {
    this.#open.clear()
    this.#posts.clear()
    this.#mostPieces = 0
  }

  note(method: string, { requestId, request, errorText }: any) {
    const pieces = this.#open.get(requestId) ?? 0
    if (method === 'Network.requestWillBeSent' && request.method === 'POST') this.#posts.add(requestId)
    if (method === 'Network.dataReceived') this.#open.set(requestId, pieces + 1)
    if (method !== 'Network.loadingFinished' && method !== 'Network.loadingFailed') return
    if (this.#posts.has(requestId)) this.#mostPieces = Math.max(this.#mostPieces, pieces)
    if (this.#open.delete(requestId) && lostConnection.test(errorText))
      this.#reportLoss(new AppError('answer_incomplete', '网络中断，回答没有写完'))
  }

  /** Called when the answer has not grown for a while. */
  mayContinue() {
    return this.#isAnswerOpen() || (this.#open.size > 0 && this.#repeats++ < MOST_REPEATS)
  }

  /** An answer is written piece by piece, so of all responses to a question its own has the most pieces. */
  #isAnswerOpen() {
    return [...this.#open].some(([id, pieces]) => this.#posts.has(id) && pieces > this.#mostPieces)
  }
}
