import { expect, test } from 'vitest'
import { type RequestChannel, requests } from './requests'

const brandId = '2c963f66-58cc-4372-a567-0e02b2c3d479'
const session = { token: 't', refreshToken: 'r', accountId: 'a1' }
const range = { brandId, startTime: 0, endTime: 86_400 }

test.each<[RequestChannel, input: unknown, received: unknown]>([
  ['auth:setSessionCredentials', session, session],
  ['auth:setAccessToken', { token: 't', accountId: '' }, { token: 't', accountId: undefined }],
  ['auth:getAccessToken', undefined, undefined],
  ['brand-indices:overview', range, { ...range, platformCode: 'all' }],
  [
    'brand-indices:mentionRecords',
    range,
    { ...range, platformCode: 'all', mentionType: 'mentioned', pageNo: 1, pageSize: 10 },
  ],
  ['emotion:answers', range, { ...range, platformCode: 'all', pageNo: 1, pageSize: 10 }],
  [
    'knowledge:globalSearch',
    { brandId },
    { brandId, query: '', caseSensitive: false, wholeWord: false, useRegex: false, limit: 1000 },
  ],
  ['knowledge:delete', { brandId, id: 'materials/a.md' }, { brandId, id: 'knowledge/materials/a.md' }],
  ['remote:upload', { filePath: '/a.pdf' }, { filePath: '/a.pdf', parseType: 'generic' }],
  ['agent-transport:cancel-run', { threadId: 7, brandId }, { threadId: '', brandId, accountId: '' }],
  ['brands:list', 'anything', undefined],
])('%s takes %j as %j', (channel, input, received) => {
  expect(requests[channel].input.parse(input)).toEqual(received)
})

test.each<[RequestChannel, input: unknown, message: string]>([
  ['auth:setSessionCredentials', { ...session, accountId: 'default' }, 'Valid accountId is required'],
  ['auth:setSessionCredentials', { ...session, accountId: undefined }, 'Valid accountId is required'],
  ['auth:setSessionCredentials', { ...session, token: '' }, 'Token is required'],
  ['auth:setSessionCredentials', { ...session, refreshToken: 1 }, 'RefreshToken is required'],
  ['auth:openWebLogin', { loginPageUrl: 'file:///etc/passwd' }, 'Invalid URL'],
  ['products:list', { brandId: '../other' }, 'Invalid brand ID format'],
  ['brand-indices:overview', { ...range, endTime: 1e13 }, 'Too big'],
  ['brand-indices:mentionRecords', { ...range, pageNo: 0 }, 'Too small'],
  [
    'knowledge:renameItem',
    { brandId, id: 'a.md', newTitle: 'a', newFileName: '../a.md' },
    'illegal characters',
  ],
  ['chat-index:write', { filePath: 'a.json' }, 'data is required'],
  ['tools:saveJob', { name: 'n'.repeat(201), content: '' }, 'Too big'],
])('%s refuses %j', (channel, input, message) => {
  expect(() => requests[channel].input.parse(input)).toThrow(message)
})
