import { toast } from 'sonner'
import type { IpcError, IpcResult } from '../../common/ipc/request'
import { pageSettings } from '../bridge'
import { language } from '../texts'
import { tracker } from '../usage/tracker'
import { getIpcErrorMessage } from './error-texts'
import { handleSessionInvalid } from './session'

interface UnwrapOptions {
  /** The request's channel, for the usage events. */
  channel?: string
  /** Suppresses the error toast. */
  silent?: boolean
}

/** Returns the data of a reply. An error is shown, reported and thrown with the user-facing text as its message. */
export function unwrapIpcResult<T>(result: IpcResult<T>, options: string | UnwrapOptions = {}): T {
  const { error } = result
  if (!error) return result.data as T

  const { channel = 'unknown', silent = false } = typeof options === 'string' ? { channel: options } : options
  trackErrorLeak(error, channel)
  const message = getIpcErrorMessage(error)
  tracker.track('err_ipc_invoke_error', {
    channel,
    error_code: error.code,
    error_message: message,
    duration_ms: 0,
  })
  if (error.code === 'unauthorized') void handleSessionInvalid()
  // A screen's requests tend to fail together. With the text as its id, they share one toast.
  if (!silent && error.code !== 'aborted') toast.error(message, { id: message })
  throw Object.assign(new Error(message), { code: error.code, details: error.details })
}

const auditedCodes = ['constraint', 'validation', 'internal', 'update_error', 'conflict']
const absolutePath = /[\\/]Users[\\/]|[\\/]home[\\/]|[a-z]:\\/i

/** These errors' messages may contain details not meant for users. The usage event helps the maker find such cases. */
function trackErrorLeak(error: IpcError, channel: string) {
  if (!auditedCodes.includes(error.code)) return
  tracker.track('err_error_message_leak_check', {
    channel,
    error_code: error.code,
    raw_message: error.message,
    has_absolute_path: absolutePath.test(error.message),
    language,
    is_dev: pageSettings.isDevelopment,
  })
}
