const NETWORK_IDLE_MS = 500
/** Requests of these types stay open for the lifetime of the page. */
const LONG_LIVED_TYPES = ['WebSocket', 'EventSource', 'Media']

interface NetworkEvent {
  requestId: string
  type?: string
  frameId?: string
  loaderId?: string
}

/** Follows a page's requests in the events of the DevTools protocol. */
export class NetworkEventTracker {
  readonly #inFlight = new Set<string>()
  #mainFrameId: string | undefined
  #onChange = () => {}

  handle(method: string, { requestId, type = '', frameId, loaderId }: NetworkEvent) {
    if (method === 'Network.requestWillBeSent') {
      // The script of a worker has no loader, and its end is reported to the worker alone.
      if (LONG_LIVED_TYPES.includes(type) || loaderId === '') return
      if (type === 'Document') this.#mainFrameId ??= frameId
      this.#inFlight.add(requestId)
      this.#onChange()
      return
    }
    // A frame of another site moves to its own process with the response, and nothing more is heard of it.
    const isFrameResponse =
      method === 'Network.responseReceived' && type === 'Document' && frameId !== this.#mainFrameId
    const hasEnded =
      isFrameResponse || method === 'Network.loadingFinished' || method === 'Network.loadingFailed'
    if (hasEnded && this.#inFlight.delete(requestId)) this.#onChange()
  }

  /** Resolves once no request has been in flight for half a second. */
  whenQuiet(): Promise<void> {
    return new Promise(resolve => {
      let timer: NodeJS.Timeout | undefined
      this.#onChange = () => {
        clearTimeout(timer)
        if (!this.#inFlight.size) timer = setTimeout(resolve, NETWORK_IDLE_MS)
      }
      this.#onChange()
    })
  }
}
