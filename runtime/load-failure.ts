import type { LoadError, LoadFailure } from './types'

const codes: Record<string, number> = {
  FAILED: -2,
  ABORTED: -3,
  INVALID_ARGUMENT: -4,
  FILE_NOT_FOUND: -6,
  TIMED_OUT: -7,
  FILE_TOO_BIG: -8,
  UNEXPECTED: -9,
  ACCESS_DENIED: -10,
  INSUFFICIENT_RESOURCES: -12,
  OUT_OF_MEMORY: -13,
  SOCKET_NOT_CONNECTED: -15,
  BLOCKED_BY_CLIENT: -20,
  NETWORK_CHANGED: -21,
  BLOCKED_BY_ADMINISTRATOR: -22,
  BLOCKED_BY_RESPONSE: -27,
  BLOCKED_BY_CSP: -30,
  CONNECTION_CLOSED: -100,
  CONNECTION_RESET: -101,
  CONNECTION_REFUSED: -102,
  CONNECTION_ABORTED: -103,
  CONNECTION_FAILED: -104,
  NAME_NOT_RESOLVED: -105,
  INTERNET_DISCONNECTED: -106,
  SSL_PROTOCOL_ERROR: -107,
  ADDRESS_INVALID: -108,
  ADDRESS_UNREACHABLE: -109,
  SSL_CLIENT_AUTH_CERT_NEEDED: -110,
  TUNNEL_CONNECTION_FAILED: -111,
  SSL_VERSION_OR_CIPHER_MISMATCH: -113,
  CONNECTION_TIMED_OUT: -118,
  SOCKS_CONNECTION_FAILED: -120,
  PROXY_CONNECTION_FAILED: -130,
  NAME_RESOLUTION_FAILED: -137,
  NETWORK_ACCESS_DENIED: -138,
  CERT_COMMON_NAME_INVALID: -200,
  CERT_DATE_INVALID: -201,
  CERT_AUTHORITY_INVALID: -202,
  CERT_CONTAINS_ERRORS: -203,
  CERT_REVOKED: -206,
  CERT_INVALID: -207,
  CERT_WEAK_SIGNATURE_ALGORITHM: -208,
  CERT_WEAK_KEY: -211,
  CERT_NAME_CONSTRAINT_VIOLATION: -212,
  CERT_VALIDITY_TOO_LONG: -213,
  CERTIFICATE_TRANSPARENCY_REQUIRED: -214,
  INVALID_URL: -300,
  DISALLOWED_URL_SCHEME: -301,
  UNKNOWN_URL_SCHEME: -302,
  TOO_MANY_REDIRECTS: -310,
  UNSAFE_REDIRECT: -311,
  UNSAFE_PORT: -312,
  INVALID_RESPONSE: -320,
  EMPTY_RESPONSE: -324,
  RESPONSE_HEADERS_TOO_BIG: -325,
  HTTP2_PROTOCOL_ERROR: -337,
  INCOMPLETE_CHUNKED_ENCODING: -355,
  CONTENT_LENGTH_MISMATCH: -354,
}

/** Parses the engine's text for a network error, such as "net::ERR_NAME_NOT_RESOLVED". */
export function loadFailure(errorText: string, url: string, isMainFrame = true): LoadFailure {
  const description = errorText.replace(/^net::/, '')
  return { code: codes[description.replace(/^ERR_/, '')] ?? codes.FAILED, description, url, isMainFrame }
}

export function loadError(failure: LoadFailure): LoadError {
  const message = `${failure.description} (${failure.code}) loading ${failure.url}`
  return Object.assign(new Error(message), { failure })
}

/** Returns the certificate error named in a log message, if any. */
export const certificateFailureIn = (text: string) => text.match(/net::(ERR_CERT\w+)/)?.[1]
