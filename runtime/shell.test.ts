import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { shell } from './shell'

/** Makes this script the system's opener. */
function install(script: string) {
  const tools = mkdtempSync(join(tmpdir(), 'velmora-tools-'))
  writeFileSync(join(tools, 'xdg-open'), `#!/bin/sh\n${script}`, { mode: 0o755 })
  vi.stubEnv('PATH', `${tools}:${process.env.PATH}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(tools, { recursive: true })
  })
  return tools
}

test.runIf(process.platform === 'linux')(
  'a browser that stays open counts as opened, and one that cannot start as a failure',
  async () => {
    install('exec sleep 5')
    await shell.openExternal('https://a.cn')
    install('exit 3')
    await expect(shell.openExternal('https://a.cn')).rejects.toMatchObject({ exitCode: 3 })
  },
  10_000,
)

test.runIf(process.platform === 'linux')(
  'links and existing files are opened, a file is shown in its folder, and all else is refused',
  async () => {
    const tools = install('echo "$@" >>$0.opened')
    vi.stubEnv('PATH', tools)
    const file = join(tools, '说明, 1.md')
    writeFileSync(file, '')
    await shell.openExternal('mailto:a@b.cn')
    await shell.openPath(file)
    await shell.showInFolder(file)
    for (const address of [`file://${file}`, '--help'])
      await expect(shell.openExternal(address)).rejects.toThrow()
    for (const open of [shell.openPath, shell.showInFolder])
      await expect(open(`${file}.gone`)).rejects.toThrow()
    expect(readFileSync(join(tools, 'xdg-open.opened'), 'utf8')).toBe(`mailto:a@b.cn\n${file}\n${tools}\n`)

    // With a file manager, the file itself is selected.
    writeFileSync(join(tools, 'dbus-send'), '#!/bin/sh\necho "$@" >$0.sent', { mode: 0o755 })
    await shell.showInFolder(file)
    const address = /array:string:(\S+)/.exec(readFileSync(join(tools, 'dbus-send.sent'), 'utf8'))![1]
    expect(address).not.toContain(',')
    expect(fileURLToPath(address)).toBe(file)
  },
)
