import { expect, test } from 'vitest'
import { temporaryFolder } from '../service/testing'
import { desktopEntry, hiddenStartScript, toPlainCommand } from './scheme'
import { run } from './system-command'

const handler = { scheme: 'trial', name: 'Trial', displayName: '试验', icon: '', folder: '' }

test('escapes spaces and special characters in a desktop entry', () => {
  const command = ['/usr/bin/node', '/home/a b/$x 100%/start.js']
  const entry = desktopEntry({ ...handler, command })
  expect(entry).toContain(String.raw`Exec=/usr/bin/node "/home/a b/\\$x 100%%/start.js" %u`)
  expect(entry).toContain('MimeType=x-scheme-handler/trial;')
})

test.runIf(process.platform === 'linux')('a command that needs quotes is started by a script', async () => {
  const plain = { ...handler, command: ['/usr/bin/node', '/home/李/start.js'] }
  expect(await toPlainCommand(plain, '')).toBe(plain.command)
  expect(desktopEntry(plain)).toContain('Exec=/usr/bin/node /home/李/start.js %u')

  const command = ['/bin/echo', "/home/a  b's (1)/$x"]
  const [program, ...args] = await toPlainCommand({ ...handler, command }, temporaryFolder())
  expect(await run({ program, args: [...args, 'trial://a b'] })).toBe("/home/a  b's (1)/$x trial://a b")
})

test('on Windows a script starts the command with the link, without a console window', () => {
  const script = hiddenStartScript(['C:\\李 明\\node.exe', '--flag', 'C:\\李 明\\start.js'])
  expect(script).toMatch(/^[\0-\x7f]*$/)
  const calls: unknown[] = []
  class ActiveXObject {
    ShellExecute = (...args: unknown[]) => calls.push(args)
  }
  const WScript = { Arguments: () => 'trial://a' }
  new Function('ActiveXObject', 'WScript', script)(ActiveXObject, WScript)
  const args = '"--flag" "C:\\李 明\\start.js" "trial://a"'
  expect(calls).toEqual([['C:\\李 明\\node.exe', args, '', 'open', 0]])
})
