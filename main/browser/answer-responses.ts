import { AppError } from '../../common/app-error'

/**
 * What an answer's open response may use up after the answer has stopped growing. Some responses stay open for ever, so
 * a complete answer cannot always be told from a pause.
 */
const PATIENCE = 10
/** The characters that a response carries between two checks if it is kept open by nothing but heartbeats. */
const MOST_IN_HEARTBEATS = 1000
/** What a page loads beside its data. */
const resources = ['Image', 'Media', 'Font', 'Stylesheet', 'Script']
/** A server that ends its response improperly, perhaps after a complete answer, causes other errors. */
const lostConnection =
  /ERR_(INTERNET_DISCONNECTED|NETWORK_CHANGED|NETWORK_IO_SUSPENDED|CONNECTION_RESET|CONNECTION_ABORTED|HTTP2_PING_FAILED|TIMED_OUT)/

/**
 * Tells from the page's network events whether the answer to a question may still be arriving. A response or WebSocket
 * that has carried fewer characters than the answer has cannot be the answer's.
 */
export class AnswerResponses {
  /** The open responses and WebSockets, each with the number of characters that it has carried. */
  readonly #open = new Map<string, number>()
  readonly #resourceIds = new Set<string>()
  /** The most characters that a lost connection had carried. */
  #mostLost = 0
  #mostCarried = 0
  #answerLength = 0
  #patience = PATIENCE
  onEnd = () => {}

  /**
   * `lastingSites` remembers the sites whose responses outlast their answers, so that only the first one takes long.
   * `earlierLength` is the length of the part that was there before, if this is the continuation of an answer.
   */
  constructor(
    private readonly site: string,
    private readonly lastingSites: Set<string>,
    private readonly earlierLength = 0,
  ) {}

  end() {
    this.onEnd()
    this.onEnd = () => {}
  }

  /** Called when a new document has replaced the one that received the responses. */
  forget() {
    this.#open.clear()
    this.#mostLost = 0
  }

  note(method: string, { requestId, type, dataLength, response, errorText }: any) {
    if (method === 'Network.requestWillBeSent' && resources.includes(type)) this.#resourceIds.add(requestId)
    if (this.#resourceIds.has(requestId)) return
    const carried = this.#open.get(requestId) ?? 0
    switch (method) {
      case 'Network.dataReceived':
        this.#open.set(requestId, carried + dataLength)
        break
      case 'Network.webSocketFrameReceived':
        this.#open.set(requestId, carried + response.payloadData.length)
        break
      case 'Network.loadingFailed':
        if (lostConnection.test(errorText)) this.#mostLost = Math.max(this.#mostLost, carried)
        this.#open.delete(requestId)
        break
      case 'Network.loadingFinished':
      case 'Network.webSocketClosed':
        this.#open.delete(requestId)
    }
  }

  /** Called when the answer has not grown for a while. Throws if its connection was lost. */
  mayContinue(answerLength: number): boolean {
    const newLength = answerLength - this.earlierLength
    if (this.#mostLost && this.#mostLost >= newLength)
      throw new AppError('answer_incomplete', '网络中断，回答没有写完')
    const mostCarried = Math.max(0, ...this.#open.values())
    const isWorking = mostCarried - this.#mostCarried > MOST_IN_HEARTBEATS
    const hasGrown = answerLength !== this.#answerLength
    this.#mostCarried = mostCarried
    this.#answerLength = answerLength
    if (!mostCarried || mostCarried < newLength) {
      this.lastingSites.delete(this.site)
      return false
    }
    if (hasGrown) this.#patience = PATIENCE
    else if (isWorking) this.#patience--
    else this.#patience -= this.lastingSites.has(this.site) ? PATIENCE / 2 : 2
    if (this.#patience > 0) return true
    this.lastingSites.add(this.site)
    return false
  }
}
