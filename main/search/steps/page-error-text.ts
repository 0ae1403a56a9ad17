import { AppError } from '../../../common/app-error'
import { failureText } from '../blocking-failures'

/** Returns the message that a page script threw, or else the message of the surrounding failure. */
export function pageErrorText(error: unknown): string {
  const description = error instanceof AppError && error.details?.error
  if (typeof description !== 'string') return failureText(error)
  // The engine describes an error as "Error: message" followed by the stack trace.
  return description
    .replace(/\n[ \t]+at [\s\S]*$/, '')
    .replace(/^(?:Uncaught )?(?:\w*Error|DOMException): /, '')
}
