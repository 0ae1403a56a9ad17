import { AppError } from '../../../common/app-error'
import { failureText } from '../blocking-failures'

/** What a page script itself said when it failed; else what went wrong around it. */
export function pageErrorText(error: unknown): string {
  const description = error instanceof AppError && error.details?.error
  if (typeof description !== 'string') return failureText(error)
  // "Error: message" and the places in the script, as the engine describes an error.
  return description.replace(/\n\s+at [\s\S]*$/, '').replace(/^(?:Uncaught )?(?:\w*Error|DOMException): /, '')
}
