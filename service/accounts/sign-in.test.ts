import { createHash, randomBytes } from 'node:crypto'
import { readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type RunningService, startService } from '../index'
import { callApi, startTestService, temporaryFolder } from '../testing'

const MINUTE = 60_000
const callback = 'velmora://auth/callback'

function clock() {
  let time = Date.parse('2026-03-01T08:00:00Z')
  return { now: () => time, pass: (ms: number) => (time += ms) }
}

function newAttempt(service: RunningService, { redirect = callback, state = 'state-1' } = {}) {
  const verifier = randomBytes(32).toString('base64url')
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  const query = new URLSearchParams({ redirect, state, code_challenge: challenge, prompt: 'select_account' })
  const submit = (fields: Record<string, string>, choice = '') =>
    fetch(`${service.url}/dashboard/login/desktop-bridge?${query}${choice}`, {
      method: 'POST',
      body: new URLSearchParams(fields),
    })
  const exchange = (code: string, changes: object = {}) =>
    callApi(service, 'v1/auth/desktop/exchange', {
      json: { code, state, code_verifier: verifier, ...changes },
    })
  return { submit, exchange }
}

async function codeIn(response: Response) {
  const link = (await response.text()).match(/href="(velmora:[^"]+)"/)![1].replaceAll('&amp;', '&')
  expect(link.startsWith(`${callback}?`)).toBe(true)
  return new URL(link).searchParams.get('code')!
}

const lin = { name: '13800138000', password: 'lamp on the desk' }

test('a sign-in ends with a code that works once, for five minutes, with its own state and verifier', async () => {
  const time = clock()
  const service = await startTestService({ now: time.now })
  const attempt = newAttempt(service)
  const code = await codeIn(await attempt.submit(lin, '&create=1'))

  const { status, data } = await attempt.exchange(code)
  expect(status).toBe(200)
  const claims = JSON.parse(Buffer.from(data.access_token.split('.')[1], 'base64url').toString())
  expect(claims.exp).toBe(time.now() / 1000 + 3600)
  const me = await callApi(service, 'v1/auth/me', { token: data.access_token })
  expect(me.data).toMatchObject({ id: claims.sub, phone: lin.name })

  expect(await attempt.exchange(code)).toMatchObject({ status: 400, code: 'AUTH_CODE_EXPIRED' })
  const next = async () => codeIn(await attempt.submit(lin))
  const refused = [
    [await next(), { code_verifier: 'another' }, 'AUTH_VERIFIER_MISMATCH'],
    [await next(), { state: 'another' }, 'AUTH_STATE_MISMATCH'],
    ['made-up', {}, 'AUTH_CODE_EXPIRED'],
  ] as const
  for (const [code, changes, reason] of refused) {
    expect(await attempt.exchange(code, changes)).toMatchObject({ status: 400, code: reason })
    expect(await attempt.exchange(code)).toMatchObject({ status: 400, code: 'AUTH_CODE_EXPIRED' })
  }
  const old = await next()
  time.pass(5 * MINUTE + 1)
  expect(await attempt.exchange(old)).toMatchObject({ status: 400, code: 'AUTH_CODE_EXPIRED' })
})

test('codes go to the application alone', async () => {
  const service = await startTestService()
  for (const redirect of [
    'https://evil.example/',
    'velmora://auth/callback.evil.example',
    'velmora://other',
  ]) {
    const response = await newAttempt(service, { redirect }).submit(lin, '&create=1')
    expect(response.status).toBe(400)
    expect(await response.text()).not.toContain('code=')
  }
})

test('wrong passwords are refused, and guessing is slowed down', async () => {
  const time = clock()
  const service = await startTestService({ now: time.now })
  const { submit } = newAttempt(service)
  await submit(lin, '&create=1')
  expect((await submit(lin, '&create=1')).status).toBe(409)
  expect((await submit({ ...lin, name: 'nobody' })).status).toBe(401)

  const guess = async (password: string) => (await submit({ ...lin, password })).status
  for (let i = 0; i < 5; i++) expect(await guess(`guess ${i}`)).toBe(401)
  expect(await guess(lin.password)).toBe(429)
  time.pass(31_000)
  expect(await guess('another')).toBe(401)
  time.pass(31_000)
  expect(await guess(lin.password)).toBe(429)
  time.pass(MINUTE)
  expect(await guess(lin.password)).toBe(200)
})

test('a refresh token holds until its successor is first used', async () => {
  const service = await startTestService()
  const first = await service.signUp('lin')
  const refresh = (refresh_token: string) => callApi(service, 'v1/auth/refresh', { json: { refresh_token } })

  const second = await refresh(first.refresh_token)
  const again = await refresh(first.refresh_token)
  expect([second.status, again.status]).toEqual([200, 200])
  const third = await refresh(second.data.refresh_token)
  expect(third.status).toBe(200)
  expect((await refresh(first.refresh_token)).status).toBe(401)

  const token = third.data.access_token
  expect((await callApi(service, 'v1/auth/logout', { token, json: {} })).status).toBe(200)
  expect((await callApi(service, 'v1/auth/me', { token })).status).toBe(401)
  expect((await refresh(third.data.refresh_token)).status).toBe(401)
})

test('accounts, brands and tokens outlast a restart, in files that only the user can read', async () => {
  const log = (['log', 'warn', 'error'] as const).map(level => vi.spyOn(console, level).mockReturnValue())
  onTestFinished(() => void vi.restoreAllMocks())
  const dataFolder = temporaryFolder()
  const before = await startService({ dataFolder })
  const { access_token: token, refresh_token, accountId } = await before.signUp('lin')
  const brand = { brand_id: 'b1', brand_name: '禾烛', status: 'active', website_url: null }
  await callApi(before, 'v1/brands/sync', { token, json: { brands: [brand] } })
  for (const name of readdirSync(dataFolder))
    expect(statSync(join(dataFolder, name)).mode & 0o777).toBe(0o600)
  await before.stop()

  const after = await startTestService({ dataFolder })
  expect((await callApi(after, 'v1/auth/me', { token })).data.id).toBe(accountId)
  expect((await callApi(after, 'v1/brands', { token })).data.items).toMatchObject([brand])
  after.misbehave('GET /api/v1/brands', { breakOff: true })
  await expect(callApi(after, 'v1/brands', { token })).rejects.toThrow()
  const renewed = await callApi(after, 'v1/auth/refresh', { json: { refresh_token } })
  expect(renewed.status).toBe(200)

  const logged = JSON.stringify(log.map(({ mock }) => mock.calls))
  for (const secret of [token, refresh_token, ...Object.values(renewed.data)])
    expect(logged).not.toContain(secret)
})

test('a damaged database is set aside, and the service starts anew', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => report.mockRestore())
  const dataFolder = temporaryFolder()
  writeFileSync(join(dataFolder, 'service.db'), 'no database '.repeat(1000))
  const service = await startTestService({ dataFolder })
  await service.signUp('lin')
  expect(readdirSync(dataFolder).some(name => name.startsWith('service.db.damaged-'))).toBe(true)
  expect(report).toHaveBeenCalledOnce()
})
