// One job in a thread of its own. The thread ends with the job, which frees all that the job's libraries held.
import { parentPort, Worker, workerData } from 'node:worker_threads'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import { untilAborted } from '../../common/until-aborted'

type Job = (input: any) => Promise<unknown>
type Outcome =
  { output: any } | { failure: { code?: string; message: string; details?: AppError['details'] } }

/** Runs a script that calls `serveJob`. An `AppError` of the job keeps its code and details. */
export async function runJob<J extends Job>(
  script: string,
  input: Parameters<J>[0],
  signal?: AbortSignal,
): Promise<Awaited<ReturnType<J>>> {
  const thread = new Worker(script, { workerData: input })
  const ended = new Promise<Outcome>((resolve, reject) => {
    thread.once('message', resolve).on('error', reject)
    thread.once('exit', () => reject(new Error('The thread ended without a result')))
  })
  const outcome = await untilAborted(ended, signal).finally(() => void thread.terminate())
  if ('output' in outcome) return outcome.output
  const { code, message, details } = outcome.failure
  throw code ? new AppError(code, message, details) : new Error(message)
}

/** Called once by a thread's script. */
export function serveJob(job: Job) {
  const post = (outcome: Outcome) => parentPort!.postMessage(outcome)
  job(workerData).then(
    output => post({ output }),
    error => {
      const { code, details } = error instanceof AppError ? error : { code: undefined, details: undefined }
      post({ failure: { code, details, message: errorMessage(error) } })
    },
  )
}
