import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { registerAccountRequests } from '../ipc/account-requests'
import { createTestApplication } from '../ipc/testing'
import { forgetUnsentInput } from './unsent-input'

test('unsent input is stored by account and entry until it is removed or its brand is deleted', async () => {
  const userDataDir = temporaryFolder()
  const { application, ask } = createTestApplication()
  registerAccountRequests(application, userDataDir, undefined)
  await ask('auth:setSessionCredentials', { accountId: 'a', token: 'token', refreshToken: 'refresh' })
  const [kept, deleted] = [crypto.randomUUID(), crypto.randomUUID()]
  const read = async () => (await ask('unsent-input:read', { accountId: 'a' })).data
  const write = async (changes: object, accountId = 'a') =>
    (await ask('unsent-input:write', { accountId, changes })).error?.code

  expect(await read()).toBeNull()
  await write({ [`${kept}.draft`]: '草稿', [`${deleted}.draft`]: '别的', 'new-brand': { name: '禾烛' } })
  await write({ 'new-brand': null, [`${kept}.draft`]: '新草稿' })
  expect(await read()).toEqual({ [`${kept}.draft`]: '新草稿', [`${deleted}.draft`]: '别的' })
  expect([await write({ '../chat-index': [] }), await write({ draft: '' }, 'b')]).toEqual(
    Array(2).fill('validation'),
  )

  forgetUnsentInput(userDataDir, deleted)
  expect(readdirSync(join(userDataDir, 'accounts/a/unsent-input'))).toEqual([`${kept}.draft.json`])
})
