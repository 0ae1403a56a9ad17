import { existsSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { z } from 'zod'
import * as bridge from '../common/ipc/bridge-api'
import { callForms } from '../common/ipc/bridge-script'
import { requests } from '../common/ipc/requests'
import { callApi, startTestService } from '../service/testing'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()
const inUserData = (...path: string[]) => join(desktop.userDataDir, ...path)

let application: Awaited<ReturnType<typeof desktop.open>>
const open = async (env?: Record<string, string>) => {
  application = await desktop.open(env)
  // Until the login page shows, the page is still looking for a signed-in account and refreshing its tokens.
  await application.page.waitForSelector('::-p-text(使用网页登录)')
  return application.page
}
async function quit() {
  application.process.kill('SIGTERM')
  expect(await application.exited).toBe(0)
}
afterEach(quit)

test("a brand's folders, tasks and copy on the service are created and deleted with it", async () => {
  const service = await startTestService()
  const owner = await service.signUp('owner')
  const page = await open({ VELMORA_SERVICE_URL: service.url })
  const listed = async () => {
    const { data } = await callApi(service, 'v1/brands', { token: owner.access_token })
    return data.items.map((item: any) => [item.brand_name, item.status])
  }
  await page.evaluate(signIn, owner)

  const websites = ['https://a.cn']
  const { data: brand } = await page.evaluate(
    urls => electronAPI.brands.create({ name: '净泉', aliases: ['JQ'], website_urls: urls }),
    websites,
  )
  const folder = inUserData('.materials/brands', brand!.id)
  expect(readdirSync(join(folder, 'knowledge'))).toHaveLength(7)
  const tasks = await page.evaluate(id => electronAPI.cron.list(id), brand!.id)
  expect(tasks.data?.map(({ status }) => status)).toEqual(['active', 'active', 'paused', 'paused'])
  await expect.poll(listed).toEqual([['净泉', 'active']])

  await page.evaluate(
    id => electronAPI.brands.update(id, { workflow_status: 'analysis_completed' }),
    brand!.id,
  )
  const { data: renamed } = await page.evaluate(
    id => electronAPI.brands.update(id, { name: '清泉' }),
    brand!.id,
  )
  expect(renamed).toMatchObject({
    name: '清泉',
    website_urls: websites,
    aliases: ['JQ'],
    workflow_status: 'analysis_completed',
  })
  await page.evaluate(id => electronAPI.brands.update(id, { status: 'archived' }), brand!.id)
  await expect.poll(listed).toEqual([['清泉', 'archived']])

  // Files arrive unchanged, whatever their names and types.
  const content = Buffer.from(Array.from({ length: 300_000 }, (_, i) => i % 251))
  for (const [name, type] of [
    ['a.pdf', 'application/pdf'],
    ['报告.md', 'application/octet-stream'],
  ]) {
    writeFileSync(join(folder, name), content)
    const read = (path: string) => electronAPI.localfiles.readBinary(path)
    const { data } = await page.evaluate(read, `brands/${brand!.id}/${name}`)
    expect(data).toEqual({ mime: type, dataUrl: `data:${type};base64,${content.toString('base64')}` })
  }

  // A link must not give access to files outside the brand's folder.
  const outside = mkdtempSync(join(desktop.folder, 'outside-'))
  writeFileSync(join(outside, 'secret.md'), '秘密')
  symlinkSync(outside, join(folder, 'link'))
  const below = `brands/${brand!.id}`
  const ways = [`${below}/link/secret.md`, `${below}/../../../velmora.db`, join(outside, 'secret.md')]
  for (const path of ways) {
    const replies = await page.evaluate(
      path =>
        Promise.all([
          electronAPI.localfiles.readText(path),
          electronAPI.localfiles.getUrl(path),
          electronAPI.localfiles.writeText(path, ''),
          electronAPI.dialogs.saveFile({ sourcePath: path, defaultName: 'a' }),
        ]),
      path,
    )
    expect(replies.map(({ error }) => error?.code)).toEqual(Array(4).fill('validation'))
  }

  const agentFolders = ['a', 'b'].map(account => inUserData('accounts', account, 'brands', brand!.id))
  for (const agentFolder of agentFolders) mkdirSync(agentFolder, { recursive: true })
  expect(await page.evaluate(id => electronAPI.brands.delete(id), brand!.id)).toEqual({})
  expect([folder, ...agentFolders].filter(existsSync)).toEqual([])
  expect(existsSync(join(outside, 'secret.md'))).toBe(true)
  await expect.poll(listed).toEqual([])

  const missing = await page.evaluate(id => electronAPI.brands.get(id), brand!.id)
  expect(missing.error?.code).toBe('not_found')
})

test('every channel has a handler', async () => {
  await open()
  const logged = /Channels without a handler: (.*)/.exec(application.output())?.[1].split(', ') ?? []
  expect(logged).toEqual([])
})

test('a sign-out persists and does not affect other accounts', async () => {
  const service = await startTestService()
  const [a, b] = [await service.signUp('first'), await service.signUp('second')]
  const env = { VELMORA_SERVICE_URL: service.url }
  const page = await open(env)
  for (const account of [b, a]) await page.evaluate(signIn, account)
  await page.evaluate(async () => {
    await electronAPI.auth.clearAccessToken()
    await electronAPI.auth.clearRefreshToken()
  })
  const tokenFiles = ({ accountId }: typeof a) =>
    readdirSync(inUserData('accounts', accountId)).filter(name => name.endsWith('token.json'))
  expect([a, b].map(tokenFiles)).toEqual([[], ['access-token.json', 'refresh-token.json']])
  await quit()

  const again = await open(env)
  expect(await again.evaluate(() => electronAPI.auth.getAccessToken())).toBeNull()
  expect(await again.evaluate(id => electronAPI.auth.getAccessToken(id), b.accountId)).toBe(b.access_token)
})

const signIn = (account: { accountId: string; access_token: string; refresh_token: string }) =>
  electronAPI.auth.setSessionCredentials({
    accountId: account.accountId,
    token: account.access_token,
    refreshToken: account.refresh_token,
  })

/**
 * These channels end the process, close or reload the window, or open a dialog. The last one accepts any answer id
 * and leaves it to the database to reject an unknown one.
 */
const spared = /^(app:|dialog:|window:confirmClose|updates:restartAndInstall|search-result-refs:create)/
const rubbish = [null, 5, [], {}, 'x'.repeat(20_000), '__proto__', 'constructor', 'toString']

test('whatever a page sends, it gets a reply with a reason', async () => {
  const page = await open()
  const targets = [...methods()].filter(({ channel }) => !spared.test(channel))
  const replies = await page.evaluate(sendRubbish, targets, rubbish)
  const wrong = replies.filter(({ target, piece, isFilled, code }) => {
    const { channel, args, fields } = targets[target]
    const value =
      args || isFilled ? Object.fromEntries(fields.map(name => [name, rubbish[piece]])) : rubbish[piece]
    const { input } = requests[channel as keyof typeof requests]
    return isValid(input, value) ? code === 'unexplained' : code !== 'validation'
  })
  expect(wrong.map(({ target, ...reply }) => ({ ...reply, channel: targets[target].channel }))).toEqual([])
  expect((await page.evaluate(() => electronAPI.platforms.list())).data).toBeInstanceOf(Array)
})

type Target = ReturnType<typeof describeMethod>
const describeMethod = (path: string[], channel: string) => {
  const { args } = callForms[channel] ?? {}
  const row = requests[channel as keyof typeof requests]
  return { path, channel, args: args?.length, fields: args ?? (row ? fieldsOf(row.input) : []) }
}

function* methods(table: object = { ...bridge }, path: string[] = []): Generator<Target> {
  for (const [name, entry] of Object.entries(table))
    if (typeof entry === 'string') yield describeMethod([...path, name], entry)
    else if (!('listen' in entry || 'unlisten' in entry)) yield* methods(entry, [...path, name])
}

/**
 * Runs in the page. Calls each method with each invalid value, alone and in every field, and returns the error codes.
 */
async function sendRubbish(targets: Target[], rubbish: any[]) {
  const replies: { target: number; piece: number; isFilled: boolean; code: string | undefined }[] = []
  for (const [target, { path, args, fields }] of targets.entries()) {
    const method = path.reduce((parent, name) => parent[name], globalThis as any)
    for (const piece of rubbish.keys())
      for (const isFilled of args ? [false] : [false, true]) {
        const filled = Object.fromEntries(fields.map(name => [name, rubbish[piece]]))
        const values = args ? Array(args).fill(rubbish[piece]) : [isFilled ? filled : rubbish[piece]]
        const code = await method(...values).then(
          (reply: any) => (reply?.error?.message === 'Internal error' ? 'unexplained' : reply?.error?.code),
          ({ code, message }: any) => {
            // Methods without an envelope reject with the schema's list of issues.
            return code ?? (message.startsWith('[') ? 'validation' : 'unexplained')
          },
        )
        replies.push({ target, piece, isFilled, code })
      }
  }
  return replies
}

function fieldsOf(schema: z.ZodType): string[] {
  if (schema instanceof z.ZodOptional) return fieldsOf(schema.unwrap() as z.ZodType)
  return schema instanceof z.ZodObject ? Object.keys(schema.shape) : []
}

/** Some checks throw an error of their own. */
function isValid(schema: z.ZodType, value: unknown) {
  try {
    return schema.safeParse(value).success
  } catch {
    return false
  }
}
