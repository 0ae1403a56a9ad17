import { STRUCTURED_ERROR_PREFIX, STRUCTURED_ERROR_V2_PREFIX } from '../../common/agent/structured-error'
import { asText, isRecord } from '../../common/unknown-values'
import { getFriendlyErrorMessage } from '../requests/error-texts'
import { text } from '../texts'

const t = text('common')

const forms = [
  new RegExp(
    `^${STRUCTURED_ERROR_V2_PREFIX}::(?<name>\\w+)::(?<code>[^:]*)::(?<detail>[^:]*)::(?<message>.*)$`,
  ),
  new RegExp(`^${STRUCTURED_ERROR_PREFIX}::(?<name>\\w+)::(?<code>[^:]*)::(?<message>.*)$`),
]

/** Restores the name, code and detail that a failed run packed into its message. Other errors pass unchanged. */
export function decodeStructuredError(error: unknown): unknown {
  if (!(error instanceof Error)) return error
  const fields = forms.map(form => form.exec(error.message)?.groups).find(Boolean)
  if (!fields) return error
  const { name, code, detail, message } = fields
  return Object.assign(new Error(message), { name }, code && { code }, detail && decodeDetail(detail))
}

function decodeDetail(encoded: string) {
  try {
    return { detail: JSON.parse(decodeURIComponent(encoded)) as unknown }
  } catch {
    return {}
  }
}

export function isNoAccessTokenError(error: unknown): boolean {
  if (!error) return false
  const codeWord =
    error instanceof Error
      ? error.name || codeOf(error)
      : codeOf(error) || (isRecord(error) ? error.name : '')
  return codeWord === 'no_access_token' || messageOf(error).includes('no_access_token')
}

/** The service refuses every question until a key for one of its providers has been entered. */
export const isMissingKeyError = (error: unknown) => codeOf(error) === 'LLM_NOT_CONFIGURED'

/** The provider does not accept the key that was entered. */
export const isRefusedKeyError = (error: unknown) => codeOf(error) === 'LLM_KEY_REFUSED'

const NOT_STARTED = 'Agent 没能启动。请重试；如果仍然失败，请确认磁盘还有空间，然后重启应用。'

const textsByCode = new Map([
  ['handler_error', t('ipcError.handler_error')],
  ['runtime_error', NOT_STARTED],
  ['runtime_not_ready', NOT_STARTED],
  ['worker_crashed', t('ipcError.transport_stream_closed')],
  ['run_active', t('ipcError.run_active')],
  ['invalid_params', t('ipcError.invalid_params')],
  ['update_state_not_available', t('ipcError.update_state_not_available')],
  ['NO_UPDATES', t('ipcError.no_updates')],
  ['MISSING_WORKFLOW', t('ipcError.missing_workflow')],
  ['INVALID_CRON', t('ipcError.invalid_cron')],
  ['DB_ERROR', t('ipcError.database_error')],
  ['ENOTFOUND', t('ipcError.network_error')],
  ['TransportStreamClosed', t('ipcError.transport_stream_closed')],
  ['max_workers_reached', '同时工作的品牌太多，请等其他品牌的任务完成后再试。'],
])

const scheduledRunTexts = new Map([
  ['aborted', '您停止了它。'],
  ['worker_stopped', '应用在它完成之前退出了。'],
  ['run_timeout', '它用完了设定的时间。需要更久时，可以在任务的设置中延长超时时间。'],
  ['app_closed', '应用在轮到它之前退出了。'],
  ['task_skipped', '轮到它之前，这个任务已经停用。'],
  ['browser_acquire_timeout', '前面的任务一直没有完成，它没有轮到。'],
  ['no_access_token', '登录已过期。重新登录后，之后的执行会照常进行。'],
])

/** Returns the text that tells the user why a scheduled run did not complete. */
export function getScheduledRunError(runError: string): string {
  const error = decodeStructuredError(new Error(runError))
  return scheduledRunTexts.get(codeOf(error)) ?? getFriendlyAgentError(error)
}

/** Returns the text that tells the user why a run failed. */
export function getFriendlyAgentError(error: unknown): string {
  if (!error) return t('ipcError.internal')
  const code = codeOf(error)
  const message = messageOf(error)
  // The model proxy writes these messages for users.
  if (code.includes('LLM_') || message.includes('LLM_')) return message
  const known = textsByCode.get(code)
  if (known) return known
  if (/transportstreamclosed|transport stream closed/i.test(message))
    return t('ipcError.transport_stream_closed')
  return getFriendlyErrorMessage(error)
}

const codeOf = (error: unknown) => (isRecord(error) ? asText(error.code) : '')
const messageOf = (error: unknown) => String((isRecord(error) ? error.message : undefined) ?? error)
