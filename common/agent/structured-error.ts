// A run's failure travels to the window as one line of text whose fields are separated by "::".

export const STRUCTURED_ERROR_PREFIX = 'AGENT_RUNTIME'
export const STRUCTURED_ERROR_V2_PREFIX = 'AGENT_RUNTIME_V2'

interface StructuredError {
  /** One word. */
  name: string
  /** Contains no colon; empty when the failure has no code. */
  code: string
  message: string
  detail?: unknown
}

export function formatStructuredError({ name, code, message, detail }: StructuredError): string {
  const fields =
    detail === undefined
      ? [STRUCTURED_ERROR_PREFIX, name, code, message]
      : [STRUCTURED_ERROR_V2_PREFIX, name, code, encodeDetail(detail), message]
  return fields.join('::')
}

/** Returns the detail as URI-encoded JSON, or the empty text when it cannot be written as JSON. */
function encodeDetail(detail: unknown): string {
  try {
    return encodeURIComponent(JSON.stringify(detail) ?? '')
  } catch {
    return ''
  }
}
