import type { RuntimeFatal, SendMessage, WorkerCommand, WorkerMessage } from '../common/agent/messages'
import { WORKER_VARIABLES } from '../common/agent/worker-environment'
import { errorMessage } from '../common/error-message'
import { log } from './log'
import { isDiskFull } from './runs/run-error'

export type ServiceOptions = ReturnType<typeof readSettings> & { sendMessage: SendMessage }

export interface RuntimeService {
  /** Sends the command's result itself. Commands are handled concurrently. */
  handleCommand(command: WorkerCommand): Promise<void>
  /** Ends all work and saves what it has produced so far. */
  stop(): Promise<void>
}

/** Nobody else ends a hanging worker once the main process has gone. */
const STOP_TIMEOUT_MS = 10_000

/** Runs the worker process: connects a service to the main process's channel and stops it when that closes. */
export async function main(createService: (options: ServiceOptions) => Promise<RuntimeService>) {
  if (!process.send) {
    log.error('[RuntimeWorker] 不在 worker 进程中运行，退出')
    process.exit(1)
  }
  const settings = readSettings()
  log.info('[RuntimeWorker] Starting', JSON.stringify(settings))
  exitOnFatalError(settings.brandId)
  let service: RuntimeService | undefined
  endWhenAsked(async () => service?.stop())

  const starting = createService({ ...settings, sendMessage })
  // Commands that arrive while the service is being built wait for it in their order.
  process.on('message', async (command: WorkerCommand) => {
    try {
      log.info(`[RuntimeWorker] ${command.type}, method=${'method' in command ? command.method : 'N/A'}`)
      await (await starting).handleCommand(command)
    } catch (failure) {
      const { requestId } = Object(command)
      sendMessage({
        type: 'CommandResult',
        requestId: typeof requestId === 'string' ? requestId : 'unknown',
        ok: false,
        error: {
          code: 'handler_error',
          message: failure instanceof Error ? failure.message : 'unknown error',
        },
      })
    }
  })
  service = await starting
}

function readSettings() {
  const read = (name: keyof typeof WORKER_VARIABLES) => process.env[WORKER_VARIABLES[name]] || undefined
  return {
    projectRoot: read('projectRoot') ?? process.cwd(),
    checkpointerDbPath: read('checkpointerDbPath'),
    storeDbPath: read('storeDbPath'),
    screenshotsDir: read('screenshotsDir'),
    brandId: read('brandId') ?? 'unknown',
    accountId: read('accountId') ?? 'unknown',
  }
}

/** `onEnd` is called once the message has left this process or was lost. */
function post(message: WorkerMessage, onEnd?: () => void) {
  // The worker goes on for a moment without the main process, to save its work.
  if (!process.connected) return onEnd?.()
  const report = (error: unknown) => {
    if (error) log.error('[RuntimeWorker] 发送消息到 Main 失败:', error)
    onEnd?.()
  }
  try {
    process.send?.(message, undefined, undefined, report)
  } catch (error) {
    report(error)
    // The main process would wait for ever for a result that cannot be written as JSON.
    if (message.type === 'CommandResult' && message.ok)
      sendMessage({
        type: 'CommandResult',
        requestId: message.requestId,
        ok: false,
        error: { code: 'handler_error', message: errorMessage(error) },
      })
  }
}

const sendMessage: SendMessage = message => post(message)

/** Exits after `stop` when the main process closes the channel or has gone, or when the system ends the session. */
function endWhenAsked(stop: () => Promise<void>) {
  let isEnding = false
  async function end(reason: string) {
    if (isEnding) return
    isEnding = true
    log.info(`[RuntimeWorker] ${reason}，退出`)
    setTimeout(() => process.exit(0), STOP_TIMEOUT_MS)
    await stop()
    process.exit(0)
  }
  const endAfterDisconnect = () => void end('与 Main 进程断开连接')
  process.on('disconnect', endAfterDisconnect)
  process.on('SIGTERM', end)
  // A terminal also sends these to the main process, which asks the user first while an answer is being written.
  for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {})
  // The main process may have gone while this script was loading.
  if (!process.connected) endAfterDisconnect()
}

function exitOnFatalError(brandId: string) {
  let isReported = false
  const report = (reason: RuntimeFatal['reason']) => (failure: unknown) => {
    // The run whose step could not be stored fails by itself.
    if (isDiskFull(failure)) return sendMessage({ type: 'AppEvent', event: { type: 'DiskFull' } })
    if (isReported) return
    isReported = true
    const error = {
      message: errorMessage(failure),
      stack: failure instanceof Error ? failure.stack : undefined,
    }
    log.error(`[RuntimeWorker] Fatal ${reason} for brand ${brandId}:`, error.stack ?? error.message)
    // The delay lets the log leave the process, too.
    post({ type: 'RuntimeFatal', reason, error }, () => setTimeout(() => process.exit(1), 100))
  }
  process.on('uncaughtException', report('uncaughtException'))
  process.on('unhandledRejection', report('unhandledRejection'))
}
