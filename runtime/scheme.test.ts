import { expect, test } from 'vitest'
import { temporaryFolder } from '../service/testing'
import { desktopEntry, toPlainCommand } from './scheme'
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
