import { access } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { type Command, run } from './system-command'
import type { Shell } from './types'

const openers: Partial<Record<NodeJS.Platform, (target: string) => Command>> = {
  darwin: target => ({ program: 'open', args: [target] }),
  win32: target => ({ program: 'rundll32', args: ['url.dll,FileProtocolHandler', target] }),
}

const STARTING_MS = 3000

/**
 * Without a desktop environment, xdg-open itself becomes the program and runs until the user closes it. A program that
 * is still running after a while has therefore started.
 */
async function open(target: string) {
  const { platform } = process
  const opened = run(openers[platform]?.(target) ?? { program: 'xdg-open', args: [target] })
  await Promise.race([opened, sleep(STARTING_MS, undefined, { ref: false })])
}

const askFileManager = (path: string) =>
  run({
    program: 'dbus-send',
    args: [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      // A comma would begin the array's next element.
      `array:string:${pathToFileURL(path).href.replaceAll(',', '%2C')}`,
      'string:',
    ],
  })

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
    else if (process.platform === 'darwin') await run({ program: 'open', args: ['-R', path] })
    else await askFileManager(path).catch(() => open(dirname(path)))
  },
}
