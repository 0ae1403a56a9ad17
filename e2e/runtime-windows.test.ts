import { spawn } from 'node:child_process'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { findBrowser } from '../runtime/engine/find-browser.mjs'
import { buildProgram } from './support/build-program'
import { useDesktop } from './support/use-desktop'

const program = await buildProgram('windows')
const desktop = useDesktop(program)
afterAll(() => rmSync(dirname(program), { recursive: true }))

let application: Awaited<ReturnType<typeof desktop.open>>
const start = async (env = {}) => {
  // Without an installed UTF-8 locale the engine cannot read Chinese file names.
  // No system has this locale, and files with Chinese names must still work.
  application = await desktop.open({ LANG: 'en_XX.UTF-8', ...env })
  return application
}
const ask = (channel: string, value?: unknown) =>
  application.page.evaluate((channel, value) => host.invoke(channel, value), channel, value)
const events = () => application.output().trim().split('\n')
const toldEvents = () => expect.poll(events, { timeout: 10_000 })
const shownWindow = () =>
  expect.poll(() => desktop.xdotool('getactivewindow', 'getwindowname'), { timeout: 10_000 })

afterEach(async () => {
  await application.browser.disconnect()
  application.process.kill('SIGKILL')
  await application.exited
})

test('the bridge exists before the first script and carries values, errors and events', async () => {
  const { page } = await start()
  expect(await page.evaluate(() => firstSaw)).toEqual(['object', 'undefined'])
  expect(await ask('echo', { text: '“引号”\u2028', list: [1, null] })).toEqual({
    text: '“引号”\u2028',
    list: [1, null],
  })
  expect(await ask('echo')).toBeUndefined()
  await expect(ask('fail')).rejects.toThrow('不行')
  await expect(ask('nobody')).rejects.toThrow('No handler for "nobody"')
  const event = page.evaluate(() => new Promise(resolve => host.on('news', resolve)))
  await ask('window', ['send', 'news', { count: 1 }])
  expect(await event).toEqual({ count: 1 })
  expect(await page.title()).toBe('试验')
})

test('browser shortcuts, links and menus do nothing, but the page still receives the events', async () => {
  const { page, browser } = await start()
  await page.evaluate(() => {
    seen = []
    addEventListener('keydown', e => seen.push(`${e.key} ${e.defaultPrevented}`))
    addEventListener('contextmenu', e => seen.push(`menu ${e.defaultPrevented}`))
  })
  await desktop.press('ctrl+n', 'ctrl+t', 'F12', 'ctrl+p', 'ctrl+u', 'q', 'x')
  await page.click('#target', { button: 'right' })
  await page.click('#site')
  await page.click('#mail')
  await page.click('#blank')
  await page.click('#site', { button: 'middle' })
  await page.evaluate(() => open('https://script.test/'))
  await page.evaluate(() => location.assign(URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))))

  await toldEvents().toEqual([
    'willNavigate https://other.test/page',
    'willNavigate mailto:someone@other.test',
    'newWindow https://blank.test/',
    'newWindow https://other.test/page',
    'newWindow https://script.test/',
    expect.stringMatching(/^willNavigate blob:/),
  ])
  // With a second entry the mouse's back button would lead to the empty start page.
  expect(await page.evaluate(() => history.length)).toBe(1)
  const keys = await page.evaluate(() => seen)
  expect(keys.filter(key => !/^(Control|Shift)/.test(key))).toEqual(
    ['n', 't', 'F12', 'p', 'u', 'x', 'menu'].map(key => `${key} false`),
  )
  expect(browser.targets().filter(target => target.type() === 'page')).toHaveLength(1)
})

test('the window reports its state, keeps its minimum size and closes unless a listener cancels', async () => {
  const { page, exited } = await start()
  const steps = ['minimize', 'restore', 'maximize', 'minimize', 'restore', 'unmaximize']
  for (const [index, step] of steps.entries()) {
    await ask('window', [step])
    await toldEvents().toEqual(steps.slice(0, index + 1))
  }
  desktop.xdotool('getactivewindow', 'windowsize', '200', '100')
  await expect.poll(() => page.evaluate(() => [outerWidth, outerHeight])).toEqual([500, 400])

  await ask('hold', true)
  await desktop.press('alt+F4')
  await toldEvents().toContain('close')
  // Each request to quit is asked about again.
  for (const count of [2, 3]) {
    application.process.kill('SIGTERM')
    await expect.poll(() => events().filter(event => event === 'close').length).toBe(count)
  }
  expect(await ask('echo', 'still here')).toBe('still here')
  await ask('hold', false)
  await desktop.press('alt+F4')
  expect(await exited).toBe(0)
  expect(desktop.processes()).toEqual([])
  expect(existsSync(join(desktop.userDataDir, 'engines/window/SingletonLock'))).toBe(false)
})

test('a crashed page is reported and reloaded; a new window opens after the engine has died', async () => {
  const { page } = await start()
  const session = await page.createCDPSession()
  session.send('Page.crash').catch(() => {})
  await toldEvents().toContainEqual(expect.stringMatching(/^pageGone crashed \d+$/))
  await toldEvents().toContain('reloaded')

  const isEngine = (command: string) => /remote-debugging-pipe/.test(command) && !/--type=/.test(command)
  const engine = desktop.processes().find(id => isEngine(desktop.commandOf(id)))
  process.kill(Number(engine), 'SIGKILL')
  await toldEvents().toContain('pageGone engine killed 1')
  await toldEvents().toContain('opened again')
})

test('dialogs: a message, chosen and dropped files, a place to save', async () => {
  const { page } = await start({ PATH: desktop.pathWithout('zenity', 'kdialog') })
  const [typed, file] = ['report.md', '报告.md'].map(name => join(desktop.folder, name))
  for (const path of [typed, file]) writeFileSync(path, '# 报告')
  await page.evaluate(() => {
    seen = []
    addEventListener('keydown', e => seen.push(e.key))
  })
  const message = ask('dialog', [
    'message',
    {
      kind: 'warning',
      title: '试验',
      message: '关闭吗？',
      detail: '草稿会丢失。',
      buttons: ['取消', '关闭'],
    },
  ])
  const texts = async () => {
    const dialog = await page.waitForSelector('::-p-aria([role="alertdialog"])')
    return dialog!.evaluate(({ childNodes }) => [...childNodes].map(node => node.textContent))
  }
  expect(await texts()).toEqual(['!', '试验', '关闭吗？', '草稿会丢失。', '取消关闭'])
  await desktop.press('Tab', 'Return')
  expect(await message).toBe(1)
  const question = { kind: 'warning', message: '删除吗？', buttons: ['取消', '删除'] }
  const refused = ask('dialog', ['message', { ...question, defaultButton: 1, cancelButton: 0 }])
  await desktop.press('Escape')
  expect(await refused).toBe(0)
  await desktop.press('k')
  await expect.poll(() => page.evaluate(() => seen)).toEqual(['k'])

  const files = ask('dialog', ['openFiles', { many: true, filters: [{ name: '文档', extensions: ['md'] }] }])
  await shownWindow().toMatch(/Open/)
  await desktop.press('ctrl+l')
  desktop.xdotool('type', typed)
  await desktop.press('alt+o')
  expect(await files).toEqual([typed])

  await page.evaluate(() => {
    addEventListener('dragover', e => e.preventDefault())
    addEventListener('drop', e => {
      seen = [...e.dataTransfer!.files, new File([], 'made')].map(file => host.pathOfDroppedFile(file))
    })
  })
  const session = await page.createCDPSession()
  const data = { items: [], files: [file, desktop.userDataDir], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 100, y: 200, data })
  expect(await page.evaluate(() => Promise.all(seen))).toEqual([file, desktop.userDataDir, ''])
  await toldEvents().toEqual([`fileDropped ${file}`, `fileDropped ${desktop.userDataDir}`])

  const saved = ask('dialog', ['saveFile', { name: '新报告.md' }])
  await shownWindow().toMatch(/Save/)
  await desktop.press('alt+s')
  expect(await saved).toEqual({ path: join(desktop.folder, 'Downloads', '新报告.md'), isEmptied: true })
})

test('the system’s own file dialog is preferred; an address that another program hands to the engine is reported', async () => {
  const tools = desktop.pathWithout('zenity')
  writeFileSync(join(tools, 'zenity'), '#!/bin/sh\nprintf "/a b.md\\n/报告.md\\n"', { mode: 0o755 })
  const { page } = await start({ PATH: tools })
  expect(await ask('dialog', ['openFiles', { many: true }])).toEqual(['/a b.md', '/报告.md'])
  await page.evaluate(() => {
    const input = Object.assign(document.createElement('input'), { type: 'file', multiple: true })
    input.addEventListener('change', () => {
      seen = [...input.files!].map(file => file.name)
    })
    document.body.append(input)
  })
  await page.click('input')
  await expect.poll(() => page.evaluate(() => globalThis.seen)).toEqual(['a b.md', '报告.md'])

  const profile = join(desktop.userDataDir, 'engines/window')
  spawn(findBrowser()!, ['--no-sandbox', `--user-data-dir=${profile}`, 'http://stray.localhost/'], {
    env: { ...process.env, DISPLAY: desktop.display },
    stdio: 'ignore',
  })
  await toldEvents().toContain('strayAddress http://stray.localhost/')
})

declare global {
  var host: import('../runtime/types').BridgeHost
  var firstSaw: string[]
  var seen: any[]
}
