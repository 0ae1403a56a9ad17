import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { getChatIndexPath } from '../base/user-data'
import { registerAccountRequests } from '../ipc/account-requests'
import { createTestApplication } from '../ipc/testing'
import { ChatIndexRepo, WindowChatIndex } from './chat-index'

let file: string
let repo: ChatIndexRepo
const index = new WindowChatIndex()
const window = {}
const chat = (threadId: string) => ({ threadId, title: threadId })
const run = (threadId: string) => repo.create({ threadId, title: '', brandId: 'b', source: 'cron' })
const stored = () => JSON.parse(readFileSync(file, 'utf8')).map((entry: any) => entry.threadId)

beforeEach(() => {
  const folder = temporaryFolder()
  file = getChatIndexPath(folder, 'a')
  repo = new ChatIndexRepo(folder, 'a')
})

test('a conversation added by a scheduled run stays until a window that has seen it removes it', () => {
  expect(index.read(window, file)).toEqual([])
  index.write(window, file, [chat('mine')])
  run('first')
  index.write(window, file, [chat('newer'), chat('mine')])
  expect(stored()).toEqual(['first', 'newer', 'mine'])
  // The window has seen the conversation that it wrote itself, even without reading the file again.
  index.write(window, file, [chat('newer')])
  expect(stored()).toEqual(['first', 'newer'])

  expect(index.read(window, file)).toHaveLength(2)
  run('second')
  const another = {}
  index.read(another, file)
  index.write(window, file, [chat('newer')])
  expect(stored()).toEqual(['second', 'newer'])
  index.write(another, file, [])
  expect(stored()).toEqual([])
})

test('a run that fails between the read and the write of a window keeps its reason', () => {
  run('run')
  const entries = index.read(window, file) as object[]
  repo.setRunError('run', '超时')
  index.write(window, file, [chat('new'), ...entries])
  expect(repo.load()).toMatchObject([{ threadId: 'new' }, { threadId: 'run', runError: '超时' }])
})

test('a file with invalid JSON is kept beside the new one', () => {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, '[{"threadId":')
  index.write(window, file, [chat('new')])
  expect(stored()).toEqual(['new'])
  const [kept] = readdirSync(dirname(file)).filter(name => name !== 'chat-index.json')
  expect(readFileSync(`${dirname(file)}/${kept}`, 'utf8')).toBe('[{"threadId":')
})

test('runs that are added between the reads and writes of a window all survive, with every field', () => {
  const expected: object[] = []
  for (let change = 0; change < 200; change++) {
    const entries = index.read(window, file) as object[]
    if (change % 4 === 0) expected.push(run(`run ${change}`))
    const added = { ...chat(`chat ${change}`), lastRunId: 'run', isTitleGenerated: true }
    index.write(window, file, [added, ...entries])
    expected.push(added)
  }
  expect(repo.load()).toHaveLength(250)
  expect(repo.load()).toEqual(expect.arrayContaining(expected))
})

test("the window can finish a change to its conversations after the sign-out, and cannot reach another account's", async () => {
  const { application, ask } = createTestApplication()
  registerAccountRequests(application, temporaryFolder(), undefined)
  const write = async (account: string) => {
    const filePath = `accounts/${account}/chat-index.json`
    return (await ask('chat-index:write', { filePath, data: [] })).error?.code
  }
  await ask('auth:setSessionCredentials', { accountId: 'a', token: 'token', refreshToken: 'refresh' })
  await ask('auth:clearAccessToken', { accountId: 'a' })
  await ask('auth:clearRefreshToken', { accountId: 'a' })
  expect([await write('a'), await write('b')]).toEqual([undefined, 'validation'])
  await ask('auth:setSessionCredentials', { accountId: 'b', token: 'token', refreshToken: 'refresh' })
  expect([await write('a'), await write('b')]).toEqual(['validation', undefined])
})
