/** What went wrong in a request that never got a reply. */
export interface FetchFailure {
  /** "ECONNREFUSED", "CERT_HAS_EXPIRED", …; '' when the failure has none. */
  code: string
  message: string
  isTimeout: boolean
}

/** Node's HTTP client says "fetch failed" and hides the reason in the cause, at times inside a list of tries. */
export function describeFetchFailure(failure: unknown): FetchFailure {
  let reason = failure as any
  while (reason?.cause ?? reason?.errors?.[0]) reason = reason.cause ?? reason.errors[0]
  const code = typeof reason?.code === 'string' ? reason.code : ''
  const message = String(reason?.message || code || (typeof reason === 'string' ? reason : ''))
  const isTimeout =
    /^(TimeoutError|AbortError)$/.test(reason?.name) || /timeout|timedout/i.test(`${code} ${message}`)
  return { code, message, isTimeout }
}
