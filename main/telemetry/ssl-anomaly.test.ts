import { expect, test } from 'vitest'
import { findSslAnomaly } from './ssl-anomaly'

const error = (message: string, code?: string, cause?: unknown) =>
  Object.assign(new Error(message, { cause }), code ? { code } : {})

test.each([
  [error('self-signed certificate', 'DEPTH_ZERO_SELF_SIGNED_CERT'), 'DEPTH_ZERO_SELF_SIGNED_CERT'],
  [error('self-signed certificate'), 'SSL_HANDSHAKE_ERROR'],
  [error('closed', 'ERR_TLS_X'), 'ERR_TLS_X'],
  [
    error('fetch failed', undefined, error('certificate has expired', 'CERT_HAS_EXPIRED')),
    'CERT_HAS_EXPIRED',
  ],
  [
    error('no reply', 'network_error', error('fetch failed', undefined, error('bad certificate', 'EPROTO'))),
    'EPROTO',
  ],
  ['TLS handshake failed', 'SSL_HANDSHAKE_ERROR'],
  [{ reason: 'ssl', code: 'E1' }, 'E1'],
  ['subtlster', 'SSL_HANDSHAKE_ERROR'],
  [error('connect ECONNREFUSED', 'ECONNREFUSED'), undefined],
  [undefined, undefined],
  [null, undefined],
])('%s', (failure, code) => {
  expect(findSslAnomaly(failure)).toBe(code)
})
