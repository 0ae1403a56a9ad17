import { type MessagePort, parentPort } from 'node:worker_threads'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'

/** Errors lose their class and code on the way to another thread, so they travel as plain data. */
export type Outcome<Reply> =
  { reply: Reply } | { failure: { code?: string; message: string; details?: AppError['details'] } }

/** Handles the requests of a `ThreadClient` inside its worker thread. */
export function serveRequests<Request, Reply>(handle: (request: Request) => Reply | Promise<Reply>) {
  parentPort!.on('message', async ({ request, replyPort }: { request: Request; replyPort: MessagePort }) => {
    const outcome = await outcomeOf(async () => handle(request))
    replyPort.postMessage(outcome)
    replyPort.close()
  })
}

async function outcomeOf<Reply>(work: () => Promise<Reply>): Promise<Outcome<Reply>> {
  try {
    return { reply: await work() }
  } catch (error) {
    const { code, details } = error instanceof AppError ? error : { code: undefined, details: undefined }
    return { failure: { code, details, message: errorMessage(error) } }
  }
}
