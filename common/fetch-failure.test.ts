import { expect, test } from 'vitest'
import { describeFetchFailure } from './fetch-failure'

const failure = (cause: unknown) => new TypeError('fetch failed', { cause })
const attempt = (code: string) => Object.assign(new Error(`connect ${code}`), { code })
const checkClock = '安全证书已过期或尚未生效，请检查电脑的日期和时间'

test.each<[unknown, code: string, message: string, isTimeout: boolean]>([
  [failure(attempt('CERT_HAS_EXPIRED')), 'CERT_HAS_EXPIRED', checkClock, false],
  [failure(attempt('CERT_NOT_YET_VALID')), 'CERT_NOT_YET_VALID', checkClock, false],
  [failure(attempt('CERT_REVOKED')), 'CERT_REVOKED', 'connect CERT_REVOKED', false],
  [failure(new AggregateError([attempt('ECONNREFUSED')])), 'ECONNREFUSED', 'connect ECONNREFUSED', false],
  [failure(attempt('ETIMEDOUT')), 'ETIMEDOUT', 'connect ETIMEDOUT', true],
  [new DOMException('The operation was aborted', 'TimeoutError'), '', 'The operation was aborted', true],
  [failure({ code: 'EPIPE' }), 'EPIPE', 'EPIPE', false],
  [failure('offline'), '', 'offline', false],
  [undefined, '', '', false],
])('the reason behind %o is found', (error, code, message, isTimeout) => {
  expect(describeFetchFailure(error)).toEqual({ code, message, isTimeout })
})
