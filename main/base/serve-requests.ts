import { type MessagePort, parentPort } from 'node:worker_threads'
import { errorMessage } from '../../common/error-message'

/** Handles the requests of a `ThreadClient` inside its worker thread. */
export function serveRequests<Request, Reply>(handle: (request: Request) => Reply) {
  parentPort!.on('message', ({ request, replyPort }: { request: Request; replyPort: MessagePort }) => {
    try {
      replyPort.postMessage({ reply: handle(request) })
    } catch (error) {
      // Only built-in errors keep their message on the way to another thread, and SQLite's are not built in.
      replyPort.postMessage({ error: new Error(errorMessage(error)) })
    }
    replyPort.close()
  })
}
