import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
