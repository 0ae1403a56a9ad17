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
const lostConnection =
  /ERR_(INTERNET_DISCONNECTED|NETWORK_CHANGED|NETWORK_IO_SUSPENDED|CONNECTION_RESET|CONNECTION_ABORTED|HTTP2_PING_FAILED|TIMED_OUT)/
/** A lost connection causes these errors as well, but some servers end every response so, also after a whole answer. */
const unfinishedResponse =
  /ERR_(INCOMPLETE_CHUNKED_ENCODING|CONTENT_LENGTH_MISMATCH|CONNECTION_CLOSED|HTTP2_PROTOCOL_ERROR|QUIC_PROTOCOL_ERROR)/

type ResponseEnd = 'finished' | 'unfinished' | 'lost'

/** What has been learnt about the sites, so that only their first answer takes long or is asked for again. */
export class ResponseHabits {
  /** Their responses outlast the answers. */
  readonly lasting = new Set<string>()
  /** Their last response ended improperly. */
  readonly unfinished = new Set<string>()
}

/**
 * Tells from the page's network events whether the answer to a question may still be arriving. A response or WebSocket
 * that has carried fewer characters than the answer has cannot be the answer's.
 */
export class AnswerResponses {
  /** The open responses and WebSockets, each with the number of characters that it has carried. */
  readonly #open = new Map<string, number>()
  readonly #resourceIds = new Set<string>()
  /** The most characters that a response with this end had carried. */
  readonly #mostIn = { finished: 0, unfinished: 0, lost: 0 }
  #mostCarried = 0
  #answerLength = 0
  #patience = PATIENCE
  onEnd = () => {}

  /**
   * `earlierLength` is the length of the part that was there before, if this is the continuation of an answer.
   */
  constructor(
    private readonly site: string,
    private readonly habits: ResponseHabits,
    private readonly earlierLength = 0,
  ) {}

  end() {
    this.onEnd()
    this.onEnd = () => {}
  }

  /** Called when a new document has replaced the one that received the responses. */
  forget() {
    this.#open.clear()
    Object.assign(this.#mostIn, { finished: 0, unfinished: 0, lost: 0 })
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
        if (lostConnection.test(errorText)) this.#ended(requestId, 'lost')
        else this.#ended(requestId, unfinishedResponse.test(errorText) ? 'unfinished' : undefined)
        break
      case 'Network.loadingFinished':
        this.#ended(requestId, 'finished')
        break
      // The engine does not tell whether the server closed it or the connection was lost.
      case 'Network.webSocketClosed':
        this.#ended(requestId)
    }
  }

  #ended(requestId: string, end?: ResponseEnd) {
    if (end) this.#mostIn[end] = Math.max(this.#mostIn[end], this.#open.get(requestId) ?? 0)
    this.#open.delete(requestId)
  }

  /** Called when the answer has not grown for a while. Throws if its connection was lost. */
  mayContinue(answerLength: number): boolean {
    const { lasting, unfinished } = this.habits
    const newLength = answerLength - this.earlierLength
    const hasCarriedAnswer = (end: ResponseEnd) => this.#mostIn[end] > 0 && this.#mostIn[end] >= newLength
    if (hasCarriedAnswer('finished')) unfinished.delete(this.site)
    const isFirstUnfinished = hasCarriedAnswer('unfinished') && !unfinished.has(this.site)
    if (isFirstUnfinished) unfinished.add(this.site)
    if (isFirstUnfinished || hasCarriedAnswer('lost'))
      throw new AppError('answer_incomplete', '网络中断，回答没有写完')
    const mostCarried = Math.max(0, ...this.#open.values())
    const isWorking = mostCarried - this.#mostCarried > MOST_IN_HEARTBEATS
    const hasGrown = answerLength !== this.#answerLength
    this.#mostCarried = mostCarried
    this.#answerLength = answerLength
    if (!mostCarried || mostCarried < newLength) {
      lasting.delete(this.site)
      return false
    }
    if (hasGrown) this.#patience = PATIENCE
    else if (isWorking) this.#patience--
    else this.#patience -= lasting.has(this.site) ? PATIENCE / 2 : 2
    if (this.#patience > 0) return true
    lasting.add(this.site)
    return false
  }
}
