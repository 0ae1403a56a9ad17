import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseHTML } from 'linkedom'
import { expect, onTestFinished, test, vi } from 'vitest'
import { signInProof } from '../../common/local-service'
import { isPrivate } from '../../common/testing'
import { type RunningService, startService } from '../index'
import { callApi, startTestService, temporaryFolder } from '../testing'

const MINUTE = 60_000
const callback = 'velmora://auth/callback'

function clock() {
  let time = Date.parse('2026-03-01T08:00:00Z')
  return { now: () => time, pass: (ms: number) => (time += ms) }
}

function newAttempt(service: RunningService, { redirect = callback, state = 'state-1', key = '' } = {}) {
  const verifier = randomBytes(32).toString('base64url')
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  const query = new URLSearchParams({ redirect, state, code_challenge: challenge, prompt: 'select_account' })
  if (key) query.set('proof', signInProof(key, challenge))
  const submit = (fields: Record<string, string>, choice = '', cookie = '') =>
    fetch(`${service.url}/dashboard/login/desktop-bridge?${query}${choice}`, {
      method: 'POST',
      headers: { cookie },
      body: new URLSearchParams(fields),
    })
  const exchange = (code: string, changes: object = {}) =>
    callApi(service, 'v1/auth/desktop/exchange', {
      json: { code, state, code_verifier: verifier, ...changes },
    })
  return { query, submit, exchange }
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

test('a double click on the button that creates an account signs in to it, but nobody else can take its name', async () => {
  const service = await startTestService()
  const { submit, exchange } = newAttempt(service)
  const responses = await Promise.all([submit(lin, '&create=1'), submit(lin, '&create=1')])
  const ids = responses.map(async response => {
    const { data } = await exchange(await codeIn(response))
    return (await callApi(service, 'v1/auth/me', { token: data.access_token })).data.id
  })
  expect(await ids[0]).toBe(await ids[1])
  expect((await submit({ ...lin, password: 'another one' }, '&create=1')).status).toBe(409)
})

test('codes are sent only to the application', async () => {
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
  expect((await submit({ ...lin, name: 'nobody' })).status).toBe(401)

  const guess = async (password: string) => {
    const reply = await submit({ ...lin, password })
    return [reply.status, /请 .+后再试/.exec(await reply.text())?.[0]]
  }
  for (let i = 0; i < 5; i++) expect(await guess(`guess ${i}`)).toEqual([401, undefined])
  expect(await guess(lin.password)).toEqual([429, '请 30 秒后再试'])
  time.pass(31_000)
  expect(await guess('another')).toEqual([401, undefined])
  time.pass(31_000)
  expect(await guess(lin.password)).toEqual([429, '请 29 秒后再试'])
  time.pass(MINUTE)

  for (let i = 0; i < 4; i++) {
    expect((await guess('forgotten'))[0]).toBe(401)
    if (i < 3) time.pass(10 * MINUTE)
  }
  expect(await guess(lin.password)).toEqual([429, '请 15 分钟后再试'])
  time.pass(15 * MINUTE)
  for (const [password, status] of [
    [lin.password, 200],
    ['a slip', 401],
    [lin.password, 200],
  ] as const)
    expect((await guess(password))[0]).toBe(status)
})

test('the sign-in pages lead to each other and say at the right field what is wrong', async () => {
  const service = await startTestService()
  const { query, submit } = newAttempt(service)
  const read = async (response: Response) => {
    const { document } = parseHTML(await response.text())
    return {
      text: document.querySelector('main')!.textContent!.replace(/\s+/g, ' '),
      name: document.querySelector('#name')?.getAttribute('value'),
      fieldInFocus: document.querySelector('[autofocus]')?.id,
      wrongField: document.querySelector('[aria-invalid]')?.id,
      follow: (words: string) => {
        const link = [...document.querySelectorAll('a')].find(link => link.textContent === words)
        return link && visit(link.getAttribute('href')!)
      },
    }
  }
  const visit = async (search: string, path = '/dashboard/login/desktop-bridge') =>
    read(await fetch(`${service.url}${path}${search}`))

  const first = await visit(`?${query}`)
  expect(first.text).toMatch(/创建账户.*账户只保存在这台电脑上.*至少 8 个字符.*创建并登录/)
  expect([first.fieldInFocus, first.wrongField, first.follow('直接登录')]).toEqual([
    'name',
    undefined,
    undefined,
  ])

  const attempts: [choice: string, name: string, password: string, complaint: string, field: string][] = [
    ['&create=1', '林', lin.password, '账户名需要 2 到 50 个字符', 'name'],
    ['&create=1', '林'.repeat(51), lin.password, '账户名需要 2 到 50 个字符', 'name'],
    ['&create=1', '林林', '1234567', '密码至少需要 8 个字符', 'password'],
    ['', ' ', lin.password, '请输入账户名', 'name'],
    ['', '林林', '', '请输入密码', 'password'],
    ['', '林林', 'a guess', '账户名或密码不正确', 'password'],
  ]
  for (const [choice, name, password, complaint, field] of attempts) {
    const page = await read(await submit({ name, password }, choice))
    expect(page.text).toContain(complaint)
    expect([page.name, page.fieldInFocus, page.wrongField]).toEqual([name, field, field])
    expect(page.text.includes('密码无法找回')).toBe(complaint === '账户名或密码不正确')
  }
  expect((await read(await submit({ name: ' 林林 ', password: '12345678' }, '&create=1'))).text).toMatch(
    /登录成功.*还没有填写 AI 平台的密钥/,
  )

  const signIn = await visit(`?${query}`)
  expect(signIn.text).toMatch(/欢迎回来.*登录您的账户以继续使用/)
  const creation = await signIn.follow('创建账户')
  expect(creation!.text).toContain('创建并登录')
  expect((await creation!.follow('直接登录'))!.text).toContain('欢迎回来')
  const dashboard = await visit('?create=1', '/dashboard/login')
  expect(dashboard.text).toContain('还没有账户？请打开 Sorvent，点击「使用网页登录」创建')
  expect(dashboard.text).not.toContain('创建并登录')
})

test('a session ends after ninety days without use, and its access tokens after an hour', async () => {
  const time = clock()
  const service = await startTestService({ now: time.now })
  const day = 24 * 60 * MINUTE
  let tokens = await service.signUp('lin')
  const refresh = () => callApi(service, 'v1/auth/refresh', { json: { refresh_token: tokens.refresh_token } })
  const me = async () => (await callApi(service, 'v1/auth/me', { token: tokens.access_token })).status
  for (let use = 0; use < 2; use++) {
    time.pass(89 * day)
    expect(await me()).toBe(401)
    tokens = (await refresh()).data
    time.pass(59 * MINUTE)
    expect(await me()).toBe(200)
  }
  time.pass(90 * day)
  expect((await refresh()).status).toBe(401)
})

test('a refresh token stays valid until its successor is first used', async () => {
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

test('accounts, brands and tokens survive a restart, in files that only the user can read', async () => {
  const log = (['log', 'warn', 'error'] as const).map(level => vi.spyOn(console, level).mockReturnValue())
  onTestFinished(() => void vi.restoreAllMocks())
  const dataFolder = temporaryFolder()
  const before = await startService({ dataFolder })
  const { access_token: token, refresh_token, accountId } = await before.signUp('lin')
  const brand = { brand_id: 'b1', brand_name: '禾烛', status: 'active', website_url: null }
  await callApi(before, 'v1/brands/sync', { token, json: { brands: [brand] } })
  expect(readdirSync(dataFolder).filter(name => !isPrivate(join(dataFolder, name)))).toEqual([])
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

test.each([
  { harm: 'damaged', files: ['service.db'], recovery: 'restored' },
  { harm: 'deleted', files: [], recovery: 'restored' },
  { harm: 'damaged together with its backup', files: ['service.db', 'service.db.backup'], recovery: 'reset' },
])('an account keeps its id when the database was $harm', async ({ files, recovery }) => {
  const dataFolder = temporaryFolder()
  const before = await startService({ dataFolder })
  const { accountId } = await before.signUp(lin.name, lin.password)
  await before.stop()
  rmSync(join(dataFolder, 'service.db'))
  for (const file of files) writeFileSync(join(dataFolder, file), 'no database '.repeat(1000))

  const service = await startTestService({ dataFolder })
  expect(service.recovery).toBe(recovery)
  expect(readdirSync(dataFolder).includes('service.db.damaged-1')).toBe(files.length > 0)
  const { submit, exchange } = newAttempt(service)
  const { data } = await exchange(await codeIn(await submit(lin, recovery === 'reset' ? '&create=1' : '')))
  expect((await callApi(service, 'v1/auth/me', { token: data.access_token })).data.id).toBe(accountId)
})

test("only a sign-in started by the owner's application creates an account or gets a code", async () => {
  const service = await startTestService({ applicationKey: 'owner' })
  for (const key of ['', 'guessed'])
    expect((await newAttempt(service, { key }).submit(lin, '&create=1')).status).toBe(400)
  const body = new URLSearchParams(lin)
  expect((await fetch(`${service.url}/dashboard/login?create=1`, { method: 'POST', body })).status).toBe(401)
  await codeIn(await newAttempt(service, { key: 'owner' }).submit(lin, '&create=1'))
  expect((await newAttempt(service).submit(lin)).status).toBe(400)
})

test('a browser stays signed in for ninety days, until it or the application signs out, and alone gets no code', async () => {
  const time = clock()
  const service = await startTestService({ now: time.now })
  const { submit, exchange } = newAttempt(service)
  const signIn = async (choice = '') => {
    const signedIn = await submit(lin, choice)
    expect(signedIn.headers.get('set-cookie')).toMatch(/; HttpOnly; SameSite=Lax$/)
    return { cookie: signedIn.headers.get('set-cookie')!.split(';')[0], code: await codeIn(signedIn) }
  }
  const visit = (cookie: string, path = '', method = 'GET') =>
    fetch(`${service.url}/dashboard${path}`, { method, headers: { cookie }, redirect: 'manual' })
  const { cookie, code } = await signIn('&create=1')
  const token = (await exchange(code)).data.access_token
  expect(await (await submit({ continue: '1' }, '', cookie)).text()).not.toContain('href="velmora:')

  const other = (await signIn()).cookie
  const left = await visit(other, '/logout', 'POST')
  expect(left.headers.get('location')).toBe('/dashboard/login')
  expect(left.headers.get('set-cookie')).toMatch(/=; Max-Age=0;/)
  const statuses = () => Promise.all([cookie, other].map(async cookie => (await visit(cookie)).status))
  expect(await statuses()).toEqual([200, 303])
  await callApi(service, 'v1/auth/logout', { token, json: {} })
  expect(await statuses()).toEqual([303, 303])

  const last = (await signIn()).cookie
  time.pass(89 * 24 * 60 * MINUTE)
  expect((await visit(last)).status).toBe(200)
  time.pass(24 * 60 * MINUTE)
  expect((await visit(last)).status).toBe(303)
})

test('a name stays free when the disk refused to store its new account', async () => {
  const dataFolder = temporaryFolder()
  const service = await startTestService({ dataFolder })
  const { submit } = newAttempt(service)
  const obstacle = join(dataFolder, 'account-ids.json')
  mkdirSync(obstacle)
  expect((await submit(lin, '&create=1')).status).toBe(500)
  rmSync(obstacle, { recursive: true })
  await codeIn(await submit(lin, '&create=1'))
  expect(statSync(obstacle).isFile()).toBe(true)
})
