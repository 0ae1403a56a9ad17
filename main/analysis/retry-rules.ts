import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import { httpStatusOf } from './deep-analysis-api'

const MINUTE_MS = 60_000

/** The service's messages for requests that can never succeed. */
const REFUSALS = ['搜索内容不能为空', '产品列表不能为空', '产品关键词不能为空']

/** Returns whether the token was rejected or is missing. */
export function isAuthError(error: unknown): boolean {
  const status = httpStatusOf(error)
  return (
    status === 401 ||
    status === 403 ||
    (error instanceof AppError && error.code === 'no_access_token') ||
    /UNAUTHORIZED|no_access_token/.test(errorMessage(error))
  )
}

/** Returns whether the same request may succeed later. */
export function classifyError(error: unknown): boolean {
  const isFinal =
    [400, 401, 403, 404].includes(httpStatusOf(error) ?? 0) ||
    (error instanceof AppError && ['no_access_token', 'validation'].includes(error.code)) ||
    REFUSALS.some(refusal => errorMessage(error).includes(refusal)) ||
    errorMessage(error).includes('not found')
  return !isFinal
}

/** The delays are 1, 2, 4, 8 and then 16 minutes. */
export const calcRetryDelay = (attempts: number) =>
  Math.min(MINUTE_MS * 2 ** Math.max(0, attempts - 1), 16 * MINUTE_MS)
