import type { IpcError } from '../../common/ipc/request'
import { hasText, text } from '../texts'

const t = text('common')
const internal = () => t('ipcError.internal')

/** Returns the most specific user-facing message available for the error. */
export function getIpcErrorMessage({ code, message, details = {} }: IpcError): string {
  const { field, reason, value, filename, resourceType = filename && 'file', type } = details
  const specific = {
    validation: `ipcError.validation_fields.${field}.${reason}`,
    not_found: `ipcError.resources.${resourceType}.not_found`,
    parse_failed: `ipcError.parse_failed_types.${type}`,
    io_error: `ipcError.io_error_types.${type}`,
    internal: `ipcError.internal_types.${type}`,
  }[code]
  if (specific && hasText(specific)) return t(specific, '', code === 'validation' ? { value } : details)
  const key = `ipcError.${code}`
  return hasText(key) ? t(key, '', { ...details, message }) : internal()
}

/** Returns a user-facing message for any thrown value. */
export function getFriendlyErrorMessage(error: unknown): string {
  if (typeof error !== 'object' || error === null) return internal()
  if ('code' in error && 'message' in error) return getIpcErrorMessage(error as IpcError)
  if (!(error instanceof Error)) return internal()
  return getOpenAISdkFriendlyMessage(error) ?? choose(error.message, plainErrors) ?? internal()
}

/** Each row maps lower-case fragments of an error message to a text. The first matching row applies. */
type Choices = [pieces: string[], key: `ipcError.${string}`][]

function choose(message: string, choices: Choices) {
  const lower = message.toLowerCase()
  const found = choices.find(([pieces]) => pieces.some(piece => lower.includes(piece)))
  return found && t(found[1], found[1])
}

const plainErrors: Choices = [
  [['fetch', 'network error'], 'ipcError.network_error'],
  [['timeout'], 'ipcError.timeout'],
  [['enospc', 'no space left'], 'ipcError.disk_full'],
]

const notFound: Choices = [
  [['model'], 'ipcError.openai.model_not_found'],
  [[''], 'ipcError.not_found'],
]
const badRequest: Choices = [
  [['context_length', 'maximum context length'], 'ipcError.openai.context_length_exceeded'],
  [['model_not_found', 'does not exist'], 'ipcError.openai.model_not_found'],
  [['content_policy', 'safety'], 'ipcError.openai.content_policy_violation'],
  [[''], 'ipcError.openai.bad_request_error'],
]
const apiError: Choices = [
  [['connection', 'network', 'fetch'], 'ipcError.network_error'],
  [['timeout'], 'ipcError.timeout'],
  [['502', '503', '504'], 'ipcError.service_unavailable'],
  [['500'], 'ipcError.openai.internal_server_error'],
  [[''], 'ipcError.external_api_error'],
]
/** The model client's errors by name. */
const modelErrors: Record<string, Choices> = {
  AuthenticationError: [[[''], 'ipcError.openai.authentication_error']],
  PermissionDeniedError: [[[''], 'ipcError.openai.permission_denied_error']],
  RateLimitError: [[[''], 'ipcError.openai.rate_limit_error']],
  NotFoundError: notFound,
  BadRequestError: badRequest,
  InternalServerError: [[[''], 'ipcError.openai.internal_server_error']],
  APIError: apiError,
  APIConnectionError: apiError,
}
const namelessModelErrors: Choices = [
  [['rate limit', '429'], 'ipcError.openai.rate_limit_error'],
  [['authentication', 'incorrect api key'], 'ipcError.openai.authentication_error'],
  [['quota'], 'ipcError.openai.insufficient_quota_error'],
]

/** Returns the message for an error of the model client, or nothing for any other error. */
function getOpenAISdkFriendlyMessage({ name, message }: Error): string | undefined {
  if (Object.hasOwn(modelErrors, name)) return choose(message, modelErrors[name])
  if (/openai|api key/i.test(message)) return choose(message, namelessModelErrors)
}
