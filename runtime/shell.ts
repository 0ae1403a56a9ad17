import { access } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { type Command, run, runFirstThatWorks } from './system-command'
import type { Shell } from './types'

const openers: Partial<Record<NodeJS.Platform, (target: string) => Command>> = {
  darwin: target => ({ program: 'open', args: [target] }),
  win32: target => ({ program: 'rundll32', args: ['url.dll,FileProtocolHandler', target] }),
}
const open = (target: string) =>
  run((openers[process.platform] ?? (target => ({ program: 'xdg-open', args: [target] })))(target))

/** Commands that show a file in the file manager. The fallback opens its folder. */
const revealers: Partial<Record<NodeJS.Platform, (path: string) => Command[]>> = {
  darwin: path => [{ program: 'open', args: ['-R', path] }],
  linux: path => [
    {
      program: 'dbus-send',
      args: [
        '--session',
        '--print-reply',
        '--dest=org.freedesktop.FileManager1',
        '/org/freedesktop/FileManager1',
        'org.freedesktop.FileManager1.ShowItems',
        `array:string:${pathToFileURL(path)}`,
        'string:',
      ],
    },
    { program: 'xdg-open', args: [dirname(path)] },
  ],
}

/** Explorer exits with an error code even on success, and it understands quotes only around the path. */
const explore = (argument: string) =>
  run({ program: 'explorer', args: [argument], windowsVerbatimArguments: true }).catch(() => {})

export const shell: Shell = {
  async openExternal(url) {
    // Parsing first ensures that the system's programs cannot mistake the text for an option or a file.
    const { protocol, href } = new URL(url)
    if (protocol === 'file:') throw new Error('Files are opened by their path')
    await open(href)
  },

  async openPath(path) {
    await access(path)
    // The program that opens links reads its argument in the system's code page, which lacks many characters.
    await (process.platform === 'win32' ? explore(`"${path}"`) : open(path))
  },

  async showInFolder(path) {
    await access(path)
    if (process.platform === 'win32') await explore(`/select,"${path}"`)
    else await runFirstThatWorks((revealers[process.platform] ?? revealers.linux!)(path))
  },
}
