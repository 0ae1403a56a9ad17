import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDialogs } from './dialogs'
import type { AppWindow } from './types'

const parent = { on: () => () => {} } as unknown as AppWindow
const engine = new Error('The engine asks')

/** Returns the dialogs of a system whose only program is this shell script. */
function start(
  platform: NodeJS.Platform,
  program: string,
  script: string,
  openMessageWindow = async () => parent,
) {
  const tools = mkdtempSync(join(tmpdir(), 'velmora-tools-'))
  writeFileSync(join(tools, program), `#!/bin/sh\n${script}`, { mode: 0o755 })
  const own = Object.getOwnPropertyDescriptor(process, 'platform')!
  Object.defineProperty(process, 'platform', { ...own, value: platform })
  vi.stubEnv('PATH', tools)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    Object.defineProperty(process, 'platform', own)
    rmSync(tools, { recursive: true })
  })
  const dialogs = createDialogs({
    pageOf: () => {
      throw engine
    },
    openMessageWindow,
    browserId: () => 7,
  })
  return { dialogs, tools }
}

const chosen = { path: '/a/b.pdf', isEmptied: false }

test.runIf(process.platform === 'linux').each([
  ['linux', 'zenity', 'echo /a/b.pdf', 'chooses a path', chosen],
  ['linux', 'zenity', 'exit 1', 'is cancelled', null],
  ['linux', 'zenity', 'exit 255', 'cannot start', engine],
  [
    'win32',
    'powershell',
    'read _; [ $BROWSER_ID$SAVE_NAME = 7b.pdf ] && echo /a/b.pdf',
    'chooses a path',
    chosen,
  ],
  ['win32', 'powershell', 'read _; exit 0', 'is cancelled', null],
  ['win32', 'powershell', 'exit 1', 'is forbidden', engine],
] as const)("%s: %s's save dialog (%s) %s", async (platform, program, script, _, outcome) => {
  const { dialogs } = start(platform, program, script)
  const saved = dialogs.saveFile(parent, { name: 'b.pdf' }).catch(error => error)
  expect(await saved).toEqual(outcome)
})

test.runIf(process.platform === 'linux')(
  'PowerShell starts while the content is prepared, and a window has one dialog at a time',
  async () => {
    const onlyOne = '/bin/mkdir $0.open && /bin/sleep 0.2 && /bin/rmdir $0.open'
    const { dialogs, tools } = start(
      'win32',
      'powershell',
      `: >$0.$SAVE_NAME; read _; ${onlyOne} && echo /$SAVE_NAME`,
    )
    const { promise: content, resolve } = Promise.withResolvers<void>()
    const saved = dialogs.saveFile(parent, { name: 'b.pdf', content })
    await expect.poll(() => existsSync(join(tools, 'powershell.b.pdf'))).toBe(true)

    const folder = dialogs.openFolder(parent)
    expect(await dialogs.openFolder(parent)).toBe(null)
    resolve()
    expect(await folder).toBe('/')
    expect(await saved).toEqual({ path: '/b.pdf', isEmptied: false })

    const failure = new Error('The conversion failed')
    const lost = dialogs.saveFile(parent, { name: 'b.pdf', content: Promise.reject(failure) })
    await expect(lost).rejects.toBe(failure)
  },
)

test.runIf(process.platform === 'linux')(
  'the dialogs offer the wanted name and types, ask before overwriting, and end with their window',
  async () => {
    const { dialogs, tools } = start('linux', 'zenity', 'echo "$@" >$0.asked; echo /a/; echo "/一 个.md"')
    const asked = () => readFileSync(join(tools, 'zenity.asked'), 'utf8')
    const filters = [{ name: '文档', extensions: ['pdf', 'md'] }]
    expect(await dialogs.openFiles(parent, { many: true, filters })).toEqual(['/a/', '/一 个.md'])
    expect(asked()).toMatch(/文档 \| \*\.\[pP]\[dD]\[fF] \*\.\[mM]\[dD].* --multiple/)
    await dialogs.openFiles(parent, {})
    expect(asked()).not.toContain('--multiple')
    await dialogs.saveFile(parent, { name: 'b.pdf', filters })
    expect(asked()).toMatch(/--save .*--confirm-overwrite.*\/b\.pdf .*文档/)
    await dialogs.openFolder(parent)
    expect(asked()).toContain('--directory')

    writeFileSync(join(tools, 'zenity'), '#!/bin/sh\n: >$0.open; exec /bin/sleep 60')
    const closing = new Set<() => void>()
    const window = {
      on: (_event: string, close: () => void) => {
        closing.add(close)
        return () => closing.delete(close)
      },
    } as unknown as AppWindow
    const folder = dialogs.openFolder(window)
    await expect.poll(() => existsSync(join(tools, 'zenity.open'))).toBe(true)
    for (const close of closing) close()
    expect(await folder).toBe(null)
    expect(closing.size).toBe(0)
  },
)

test.runIf(process.platform === 'linux')(
  'a message that no browser can draw is shown by the system, or fails where the system has no program for it',
  async () => {
    const { dialogs, tools } = start('linux', 'kdialog', 'echo "$@" >$0.asked', () => Promise.reject(engine))
    const tell = () =>
      dialogs.message(undefined, { kind: 'error', message: '没有找到浏览器', buttons: ['好'] })
    expect(await tell()).toBe(0)
    expect(readFileSync(join(tools, 'kdialog.asked'), 'utf8')).toContain('没有找到浏览器')
    rmSync(join(tools, 'kdialog'))
    await expect(tell()).rejects.toThrow(engine)
  },
)

test('a message is answered by its own button, or cancelled when its page is gone', async () => {
  const shown: { id: number; defaultButton: number }[] = []
  const replies = new Set<(reply: object) => void>()
  const losses = new Set<() => void>()
  const listen = <Listener>(listeners: Set<Listener>) => ({
    on: (listener: Listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  })
  const page = {
    privateChannel: () => ({ ...listen(replies), send: (message: any) => shown.push(message) }),
    onDocumentGone: listen(losses).on,
  }
  const dialogs = createDialogs({
    pageOf: () => page as any,
    openMessageWindow: async () => parent,
    browserId: () => 7,
  })
  const ask = () =>
    dialogs.message(parent, { kind: 'info', message: '删除吗？', buttons: ['删除', '保留', '取消'] })
  const [first, second] = [ask(), ask()]
  await expect.poll(() => shown.length).toBe(2)
  for (const reply of [...replies]) reply({ id: shown[1].id, button: 1 })
  expect(await second).toBe(1)
  for (const lose of [...losses]) lose()
  expect(await first).toBe(2)
  expect([replies.size, losses.size, shown[0].defaultButton]).toEqual([0, 0, 0])
})
