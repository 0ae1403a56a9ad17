import { AppError } from '../../common/app-error'

/**
 * An answer that has stopped growing is waited for again until this is used up, because some pages keep a response open
 * for ever, even that of the answer.
 */
const PATIENCE = 12
/** What one more wait uses up, depending on which response is open. */
const COSTS = { growingAnswer: 1, silentAnswer: 2, other: 4 }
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
  /** The pieces of the answer at the previous check. */
  #piecesBefore = 0
  #patience = PATIENCE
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
    const isAnswer = pieces >= Math.max(this.#mostPieces, this.#countAnswerPieces())
    if (this.#open.delete(requestId) && isAnswer && lostConnection.test(errorText))
      this.#reportLoss(new AppError('answer_incomplete', '网络中断，回答没有写完'))
    if (this.#posts.has(requestId)) this.#mostPieces = Math.max(this.#mostPieces, pieces)
  }

  /** Called when the answer has not grown for a while. */
  mayContinue() {
    if (!this.#open.size) return false
    const pieces = this.#countAnswerPieces()
    const state = !pieces ? 'other' : pieces > this.#piecesBefore ? 'growingAnswer' : 'silentAnswer'
    this.#piecesBefore = pieces
    this.#patience -= COSTS[state]
    return this.#patience >= 0
  }

  /**
   * Returns the number of pieces of the answer's response, or 0 if it is not open. An answer is written piece by piece, so
   * its response has more pieces than all others to the question.
   */
  #countAnswerPieces() {
    const posts = [...this.#open].filter(([id]) => this.#posts.has(id))
    const pieces = Math.max(0, ...posts.map(([, count]) => count))
    return pieces > this.#mostPieces ? pieces : 0
  }
}
