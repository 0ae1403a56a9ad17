import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Application, AppWindow, SaveTarget } from '../../runtime/types'
import { temporaryFolder } from '../../service/testing'
import type { BrowserHost } from '../browser/browser-host'
import { CloseGuard } from '../shell/close-guard'
import { registerAccountRequests } from './account-requests'
import { registerBrowserRequests, registerInAppBrowserRequests } from './browser-requests'
import { consumeDialogSelectedPath } from './dialog-files'
import { registerDialogRequests } from './dialog-requests'
import { createTestApplication } from './testing'
import { registerWindowRequests } from './window-requests'

/** The dialogs are answered by the test, and what they show is recorded. */
function openDialogs() {
  const userDataDir = temporaryFolder()
  const shown: object[] = []
  const answers: Record<string, unknown> = {}
  const answer = (name: string) => async (_: unknown, options: object) => {
    if (options) shown.push(options)
    return answers[name]
  }
  const dialogs = { openFiles: answer('files'), saveFile: answer('target'), message: answer('button') }
  let drop = (_: { path: string }) => {}
  const on = (_: string, listener: typeof drop) => (drop = listener)
  const { application, ask } = createTestApplication({ dialogs, on } as unknown as Partial<Application>)
  registerDialogRequests(application, userDataDir)
  return { userDataDir, shown, answers, ask, drop }
}

test('chosen and dropped files are described, and may be imported once', async () => {
  const { userDataDir, answers, shown, ask, drop } = openDialogs()
  const [chosen, dropped, other] = ['a.md', 'b.md', 'c.md'].map(name => join(userDataDir, name))
  writeFileSync(chosen, '文字')
  answers.files = [chosen]
  expect((await ask('dialog:openFiles')).data).toEqual([
    { path: chosen, name: 'a.md', size: 6, mtime: expect.stringMatching(/^\d{4}-.*Z$/) },
  ])
  expect(shown).toMatchObject([{ many: true, filters: [{ extensions: expect.arrayContaining(['docx']) }] }])
  drop({ path: dropped })
  for (const path of [chosen, dropped]) expect(() => consumeDialogSelectedPath(path)).not.toThrow()
  for (const path of [chosen, other]) expect(() => consumeDialogSelectedPath(path)).toThrow('not selected')
  answers.files = []
  expect((await ask('dialog:openFiles', { filters: [] })).data).toBeNull()
})

test('a file is saved where the user says, or the failure says what happened', async () => {
  const { userDataDir, answers, shown, ask } = openDialogs()
  const folder = join(userDataDir, '.materials/notes')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'a.md'), '文字')
  const save = async (target: SaveTarget | null, sourcePath = 'notes/a.md') => {
    answers.target = target
    return ask('dialog:saveFile', { sourcePath, defaultName: 'b.md' })
  }
  expect((await save(null)).data).toEqual({ canceled: true })
  const path = join(userDataDir, 'b.md')
  expect((await save({ path } as SaveTarget)).data).toEqual({ canceled: false, filePath: path })
  expect(readFileSync(path, 'utf8')).toBe('文字')
  expect(shown).toMatchObject([{ name: 'b.md' }, { name: 'b.md' }])

  const gone = { path, isEmptied: true } as SaveTarget
  expect((await save(gone, 'notes/gone.md')).error).toMatchObject({
    code: 'io_error',
    message: '保存文件失败。如果该位置原来有同名文件，它已不存在',
    details: { type: 'older_file_lost' },
  })
  expect(existsSync(path)).toBe(false)
  expect((await save(gone, '../velmora.db')).error?.code).toBe('validation')
})

test('a question is answered with yes only by its button', async () => {
  const { answers, shown, ask } = openDialogs()
  for (const [button, kind] of [
    [1, 'warning'],
    [0, 'question'],
  ] as const) {
    answers.button = button
    expect((await ask('dialog:confirm', { message: '删除？', kind })).data).toBe(button === 1)
  }
  const buttons = { message: '删除？', buttons: ['Cancel', 'OK'], defaultButton: 1, cancelButton: 0 }
  expect(shown).toEqual([
    { kind: 'warning', ...buttons },
    { kind: 'info', ...buttons },
  ])
})

test('the sign-in page opens with its proof, and the files of another account stay closed', async () => {
  const userDataDir = temporaryFolder()
  const opened: URL[] = []
  const shell = { openExternal: async (url: string) => void opened.push(new URL(url)) }
  // On macOS, the page opens in a window of the application.
  const open = async ({ content }: { content: { url: string } }) => {
    opened.push(new URL(content.url))
    return { on() {} }
  }
  const registerScheme = vi.fn(async () => true)
  const { application, ask } = createTestApplication({
    shell,
    windows: { open },
    registerScheme,
    userDataPath: '/own data',
  } as unknown as Application)
  registerAccountRequests(application, userDataDir, { signInProof: challenge => `proof of ${challenge}` })
  const login = { loginPageUrl: 'https://a.cn/login', codeChallenge: 'c' }
  const { state } = (await ask('auth:openWebLogin', login)).data
  await ask('auth:openWebLogin', { ...login, codeChallenge: undefined, state: 'mine' })
  expect(state).toMatch(/^[\da-f]{32}$/)
  expect(registerScheme).toHaveBeenLastCalledWith('velmora', ['--user-data-dir=/own data'])
  const query = { redirect: 'velmora://auth/callback', prompt: 'select_account' }
  expect(opened.map(({ pathname, searchParams }) => [pathname, Object.fromEntries(searchParams)])).toEqual([
    ['/login/desktop-bridge', { ...query, state, code_challenge: 'c', proof: 'proof of c' }],
    ['/login/desktop-bridge', { ...query, state: 'mine' }],
  ])

  await ask('auth:setSessionCredentials', { accountId: 'a', token: 't', refreshToken: 'r' })
  expect((await ask('auth:getSignedInAccount')).data).toBe('a')
  for (const area of ['chat-index', 'workspace-store']) {
    const own = `accounts/a/${area}.json`
    expect(await ask(`${area}:write`, { filePath: own, data: [{ threadId: '1' }] })).toEqual({})
    expect((await ask(`${area}:read`, { filePath: own })).data).toEqual([{ threadId: '1' }])
    const foreign = { filePath: `accounts/b/${area}.json`, data: [] }
    for (const action of ['read', 'write'])
      expect((await ask(`${area}:${action}`, foreign)).error?.code).toBe('validation')
  }
  await ask('auth:clearRefreshToken')
  expect((await ask('auth:getSignedInAccount')).data).toBeNull()
})

test('the end of a run closes its browser, unless the user has taken it over', async () => {
  const { application, ask } = createTestApplication()
  const closeGuard = new CloseGuard(application, true)
  const state = { isRestartingForUpdate: true }
  const closed: string[] = []
  const host = { state: 'agent_control', close: async () => void closed.push(host.state) }
  registerWindowRequests(application.ipc, {
    closeGuard,
    state: state as never,
    getBrowserHost: () => host as unknown as BrowserHost,
  })
  for (const running of [true, false]) {
    await ask('window:setAgentRunning', { running })
    expect([closeGuard.isAgentRunning, closed.length]).toEqual([running, running ? 0 : 1])
  }
  host.state = 'user_control'
  await ask('window:setAgentRunning', { running: false })
  expect(closed).toEqual(['agent_control'])

  await ask('window:setUnsavedText', { isUnsaved: true })
  closeGuard.isQuitting = true
  await ask('window:cancelClose')
  expect(closeGuard).toMatchObject({ hasUnsavedText: true, isQuitting: false, forceClose: false })
  expect(state.isRestartingForUpdate).toBe(false)
  let isClosed = false
  const window = { close: () => (isClosed = true) } as unknown as AppWindow
  closeGuard.confirm(window)
  expect([isClosed, closeGuard.forceClose]).toEqual([true, true])
})

test('only web addresses open in a window, which can be closed again', async () => {
  const open: { id: number; html: string; title: string }[] = []
  const windows = {
    all: () => open.map(({ id }) => ({ id, close: () => open.splice(0) })),
    async open({ content, title }: { content: { html: string }; title: string }) {
      open.push({ id: 7, html: content.html, title })
      return { id: 7 }
    },
  }
  const { application, ask } = createTestApplication({ windows, on() {} } as unknown as Application)
  registerInAppBrowserRequests(application)
  for (const [url, message] of [
    ['a b', '无效的 URL: a b'],
    ['file:///etc/passwd', '不允许打开非 HTTP(S) URL: file:///etc/passwd'],
  ])
    expect((await ask('browser:openWindow', { url })).error).toMatchObject({ code: 'validation', message })
  expect((await ask('browser:openWindow', { url: 'https://a.cn/?a="b', title: '甲站' })).data).toEqual({
    windowId: 7,
  })
  expect(open).toEqual([
    { id: 7, title: '甲站', html: expect.stringContaining('src="https://a.cn/?a=&quot;b"') },
  ])
  for (const windowId of [8, 7]) {
    expect(open).toHaveLength(1)
    await ask('browser:closeWindow', { windowId })
  }
  expect(open).toEqual([])
})

test('without its window, a request for the embedded page fails and names the reason', async () => {
  const { application, ask } = createTestApplication()
  let host: unknown
  registerBrowserRequests(application, () => host as BrowserHost)
  expect((await ask('browser:getStatus')).error?.message).toBe('BrowserHost 未初始化')
  const calls: unknown[][] = []
  host = new Proxy(
    {},
    {
      get:
        (_, name) =>
        (...values: unknown[]) =>
          void calls.push([name, ...values]),
    },
  )
  await ask('browser:navigate', { url: 'a.cn' })
  await ask('browser:cdpCommand', { method: 'Page.reload', params: { ignoreCache: true } })
  await ask('browser:registerWebview', { webContentsId: 3 })
  expect(calls).toEqual([
    ['openEntered', 'a.cn'],
    ['sendCdpCommand', 'Page.reload', { ignoreCache: true }],
    ['registerWebview', 3],
  ])
})
