import { ContextOverflowError } from '@langchain/core/errors'
import { MiddlewareError } from 'langchain'
import { formatStructuredError } from '../../common/agent/structured-error'
import { AppError } from '../../common/app-error'
import { FORBIDDEN_CONTENT } from '../../common/finish-reasons'
import { isSilence, MODEL_SILENT } from '../../common/model-silence'
import { fieldsOf } from '../../common/unknown-values'

const MAX_AUTH_CAUSE_DEPTH = 5

/** Returns the failure and its causes, for as long as they are error objects. */
function errorChain(failure: unknown): (Error & Record<string, any>)[] {
  const chain: Error[] = []
  for (let link = failure; link instanceof Error && !chain.includes(link); link = link.cause) chain.push(link)
  return chain
}

const isWrapper = (error: Error) =>
  MiddlewareError.isInstance(error) || ContextOverflowError.isInstance(error)

export const isHistoryTooLong = (failure: unknown) =>
  errorChain(failure).some(ContextOverflowError.isInstance)

/** Whether the provider's moderation has refused to read the request. */
export const isContentRefused = (failure: unknown) =>
  errorChain(failure).some(({ status, message }) => status === 400 && FORBIDDEN_CONTENT.test(message))

export const isDiskFull = (failure: unknown) =>
  ['SQLITE_FULL', 'ENOSPC', 'EDQUOT'].includes(String(fieldsOf(failure).code))

/** Returns the error behind the libraries' wrappers, with a name and a message that the window can use. */
export function unwrapRunError(failure: unknown): Error {
  const chain = errorChain(failure)
  const own = chain.find(link => link instanceof AppError)
  if (own) return own
  const error = chain.find(link => !isWrapper(link)) ?? chain.at(-1)
  if (!error) return new Error('Unknown error')
  if (isDiskFull(error))
    return new AppError('disk_full', '磁盘空间不足，对话无法保存', undefined, { cause: error })
  if (isSilence(error)) return new AppError('LLM_UNREACHABLE', MODEL_SILENT, undefined, { cause: error })
  // Node's fetch reports a reply that breaks off in this way.
  if (error.name === 'TypeError' && error.message === 'terminated')
    return new AppError('network_error', '与模型的连接中断了', undefined, { cause: error })
  if (typeof error.status === 'number') {
    // The model client leaves its errors unnamed, and frames the server's text with the status and a help link.
    if (error.name === 'Error') error.name = error.constructor.name.replace(/\$\d+$/, '')
    error.message = error.message
      .replace(/^\d{3} (?!status code)/, '')
      .replace(/\s+Troubleshooting URL:.*/s, '')
  }
  return error
}

export function isAuthErrorLike(failure: unknown): boolean {
  const { status } = fieldsOf(failure)
  if (typeof status === 'number') return status === 401
  if (!(failure instanceof Error)) return false
  const chain = errorChain(failure)
  return (
    /401\s+status\s+code/i.test(failure.message) ||
    [...chain, fieldsOf(chain.at(-1)?.cause)]
      .slice(0, MAX_AUTH_CAUSE_DEPTH + 1)
      .some(link => link.status === 401 || link.name === 'AuthenticationError')
  )
}

export const isSignInMissing = (error: Error) =>
  isAuthErrorLike(error) || fieldsOf(error).code === 'no_access_token'

/** Returns the one line of text in which a run's failure travels to the window. */
export function encodeStructuredError(error: Error): string {
  const chain = errorChain(error)
  return formatStructuredError({
    name: error.name || 'Error',
    code: chain.find(({ code }) => code && typeof code === 'string')?.code.replaceAll(':', '_') ?? '',
    message: error.message
      .split(/[\r\n]+/)
      .map(line => line.trim())
      .join(' '),
    detail: chain
      .flatMap(link => [link.detail, fieldsOf(link.error).detail])
      .find(detail => detail !== undefined),
  })
}

const classify = (error: Error, rows: [RegExp, string][]) =>
  rows.find(([words]) => words.test(error.message))?.[1]

export const failureReasonOf = (error: Error) =>
  isAuthErrorLike(error)
    ? 'token_limit'
    : (classify(error, [
        [/timeout/i, 'timeout'],
        [/sqlite|database/i, 'persistence_error'],
        [/domain|communication/i, 'domain_error'],
      ]) ?? 'tool_error')

export const errorCategoryOf = (error: Error) =>
  isAuthErrorLike(error)
    ? 'llm_auth'
    : (classify(error, [
        [/timeout/i, 'timeout'],
        [/sqlite|database|checkpoint|persistence/i, 'persistence_error'],
        [/domain/i, 'domain_error'],
        [/tool/i, 'tool_error'],
        [/stream/i, 'stream_error'],
      ]) ?? 'runtime_crash')
