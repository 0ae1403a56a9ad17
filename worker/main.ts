import type { RuntimeFatal, SendMessage, WorkerCommand } from '../common/agent/messages'
import { WORKER_VARIABLES } from '../common/agent/worker-environment'
import { errorMessage } from '../common/error-message'
import { fieldsOf } from '../common/unknown-values'
import { log } from './log'

export type ServiceOptions = ReturnType<typeof readSettings> & { sendMessage: SendMessage }

export interface RuntimeService {
  /** Sends the command's result itself. Commands are handled concurrently. */
  handleCommand(command: WorkerCommand): Promise<void>
}

/** Runs the worker process: connects a service to the main process's channel and ends when that closes. */
export async function main(createService: (options: ServiceOptions) => Promise<RuntimeService>) {
  if (!process.send) {
    log.error('[RuntimeWorker] 不在 worker 进程中运行，退出')
    process.exit(1)
  }
  const settings = readSettings()
  log.info('[RuntimeWorker] Starting', JSON.stringify(settings))
  exitOnFatalError(settings.brandId)
  process.on('disconnect', exitAfterDisconnect)
  // The main process may have gone while this script was loading.
  if (!process.connected) exitAfterDisconnect()

  const service = createService({ ...settings, sendMessage })
  // Commands that arrive while the service is being built wait for it in their order.
  process.on('message', async (command: WorkerCommand) => {
    try {
      log.info(`[RuntimeWorker] ${command.type}, method=${'method' in command ? command.method : 'N/A'}`)
      await (await service).handleCommand(command)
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
  await service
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

const sendMessage: SendMessage = message => {
  const report = (error: unknown) => error && log.error('[RuntimeWorker] 发送消息到 Main 失败:', error)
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

function exitAfterDisconnect() {
  log.info('[RuntimeWorker] 与 Main 进程断开连接，退出')
  process.exit(0)
}

function exitOnFatalError(brandId: string) {
  let isReported = false
  const report = (reason: RuntimeFatal['reason']) => (failure: unknown) => {
    if (isReported) return
    isReported = true
    const error = {
      message: errorMessage(failure),
      stack: failure instanceof Error ? failure.stack : undefined,
    }
    log.error(`[RuntimeWorker] Fatal ${reason} for brand ${brandId}:`, error.stack ?? error.message)
    if (fieldsOf(failure).code === 'SQLITE_FULL')
      sendMessage({ type: 'AppEvent', event: { type: 'DiskFull' } })
    sendMessage({ type: 'RuntimeFatal', reason, error })
    // The delay lets the report leave the process.
    setTimeout(() => process.exit(1), 100)
  }
  process.on('uncaughtException', report('uncaughtException'))
  process.on('unhandledRejection', report('unhandledRejection'))
}
