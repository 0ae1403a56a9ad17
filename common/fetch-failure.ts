/** Describes why a request got no response. */
interface FetchFailure {
  /** A code such as "ECONNREFUSED" or "CERT_HAS_EXPIRED", or '' when the error has none. */
  code: string
  message: string
  isTimeout: boolean
}

/** The codes of requests that cannot have reached the server. */
export const NEVER_CONNECTED =
  /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|UND_ERR_CONNECT_TIMEOUT)$|CERT/

/** The certificate is rarely to blame: usually the computer's clock is wrong. */
const WRONG_CLOCK = /^CERT_(HAS_EXPIRED|NOT_YET_VALID)$/
const CHECK_CLOCK = '安全证书已过期或尚未生效，请检查电脑的日期和时间'

/** Finds the real reason behind Node's "fetch failed", which is in the error's cause or in a list of attempts there. */
export function describeFetchFailure(failure: unknown): FetchFailure {
  let reason = failure as any
  while (reason?.cause ?? reason?.errors?.[0]) reason = reason.cause ?? reason.errors[0]
  const code = typeof reason?.code === 'string' ? reason.code : ''
  const message = WRONG_CLOCK.test(code)
    ? CHECK_CLOCK
    : String(reason?.message || code || (typeof reason === 'string' ? reason : ''))
  const isTimeout =
    /^(TimeoutError|AbortError)$/.test(reason?.name) || /timeout|timedout/i.test(`${code} ${message}`)
  return { code, message, isTimeout }
}
