const certificateFaults = [
  'unable_to_verify_leaf_signature',
  'cert_has_expired',
  'depth_zero_self_signed_cert',
  'cert_sign_not_yet_valid',
]
const inMessage = [...certificateFaults, 'certificate', 'handshake', 'ssl', 'tls', 'err_cert_', 'err_ssl_']
const inCode = [...certificateFaults, 'err_tls_', 'err_cert_', 'err_ssl_']
const inStack = certificateFaults.slice(0, 3)

const containsAny = (text: string, words: string[]) => words.some(word => text.toLowerCase().includes(word))

/** Returns the code of a TLS, handshake or certificate error, and undefined for any other error. */
export function findSslAnomaly(error: unknown): string | undefined {
  const { messages, codes, stack } = describe(error)
  const tellingCode = codes.find(code => containsAny(code, inCode))
  const isAnomaly = tellingCode || containsAny(messages.join(' '), inMessage) || containsAny(stack, inStack)
  // An outer error often has only a generic code; the innermost one identifies the fault.
  return isAnomaly ? (tellingCode ?? codes.at(-1) ?? 'SSL_HANDSHAKE_ERROR') : undefined
}

function describe(error: unknown) {
  const messages: string[] = []
  const codes: string[] = []
  let stack = ''
  for (let cause: any = error, depth = 0; cause && depth < 5; cause = cause.cause, depth++) {
    messages.push(textOf(cause))
    if (typeof cause.code === 'string' && cause.code) codes.push(cause.code)
    stack ||= typeof cause.stack === 'string' ? cause.stack : ''
  }
  return { messages, codes, stack }
}

function textOf(value: any): string {
  if (typeof value !== 'object' || value instanceof Error) return String(value.message ?? value)
  try {
    return JSON.stringify(value)
  } catch {
    return String(value)
  }
}
