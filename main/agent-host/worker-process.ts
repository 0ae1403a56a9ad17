import { fork } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import { WORKER_VARIABLES, type WorkerSettings } from '../../common/agent/worker-environment'
import { startOptions } from '../../runtime/start-variables.mjs'
import { log } from '../base/log'

/** With these variables the agent library would send conversations to an outside tracing service. */
const TRACING_VARIABLE = /^(LANGSMITH|LANGCHAIN)_/i

/** Starts a worker with a message channel and copies its output into the log. */
export function forkWorker(workerPath: string, settings: WorkerSettings) {
  const inherited = Object.entries(process.env).filter(([name]) => !TRACING_VARIABLE.test(name))
  const own = Object.entries(WORKER_VARIABLES).map(([key, name]) => [
    name,
    settings[key as keyof WorkerSettings],
  ])
  const child = fork(workerPath, {
    env: Object.fromEntries([...inherited, ...own]),
    // The worker releases memory after each run. Its young objects would otherwise occupy up to 32 MB for good.
    execArgv: [...startOptions, '--expose-gc', '--max-semi-space-size=2'],
    stdio: ['pipe', 'pipe', 'pipe', 'ipc'],
    windowsHide: true,
  })
  copyLines(child.stdout, line => log.info(`[Worker] ${line}`))
  copyLines(child.stderr, line => log.error(`[Worker] ${line}`))
  return child
}

/** The stream is missing when the process could not be started. */
function copyLines(input: Readable | null, write: (line: string) => void) {
  if (input) createInterface({ input }).on('line', line => line.trim() && write(line.trim()))
}
