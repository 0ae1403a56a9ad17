import { expect, test } from 'vitest'
import { AppError } from '../../common/app-error'
import { decodeStructuredError, getFriendlyAgentError, isNoAccessTokenError } from './agent-errors'

test.each([
  ['AGENT_RUNTIME::AppError::::操作失败', { name: 'AppError', message: '操作失败' }],
  [
    'AGENT_RUNTIME_V2::E::c::%7B%22a%22%3A1%7D::x::y',
    { name: 'E', code: 'c', detail: { a: 1 }, message: 'x::y' },
  ],
  ['AGENT_RUNTIME_V2::E::c::%E0::x', { name: 'E', code: 'c', message: 'x' }],
  ['AGENT_RUNTIME::E::c::two\nlines', { message: 'AGENT_RUNTIME::E::c::two\nlines' }],
])('decodes %j', (text, fields) => {
  const decoded = decodeStructuredError(new Error(text)) as Error
  expect({ ...decoded, message: decoded.message }).toEqual(fields)
})

test.each([
  [{ code: 'no_access_token' }, true],
  [new AppError('no_access_token', '会话过期'), false],
  [new Error('failed: no_access_token'), true],
  ['no_access_token', true],
  [undefined, false],
])('recognises a missing access token in %j: %s', (error, expected) => {
  expect(isNoAccessTokenError(error)).toBe(expected)
})

test.each([
  [null, '操作失败，请稍后重试'],
  [{ code: 'LLM_QUOTA', message: '额度已用完' }, '额度已用完'],
  [new AppError('ENOTFOUND', 'getaddrinfo'), '网络连接错误'],
  [new Error('TRANSPORT STREAM CLOSED'), '连接已断开，可能是后台工作进程崩溃，请重试'],
  [new Error('fetch failed'), '网络连接错误'],
])('words %j for the user', (error, expected) => {
  expect(getFriendlyAgentError(error)).toBe(expected)
})
