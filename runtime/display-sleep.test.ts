import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { blockDisplaySleep } from './display-sleep'

test.runIf(process.platform === 'linux')(
  'the display stays awake until the work ends, by the program that the desktop has',
  async () => {
    const tools = mkdtempSync(join(tmpdir(), 'velmora-tools-'))
    vi.stubEnv('PATH', tools)
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(tools, { recursive: true })
    })
    await expect(blockDisplaySleep('试验')).rejects.toThrow('no way to keep the display awake')

    const install = (name: string, script: string) =>
      writeFileSync(join(tools, name), `#!/bin/sh\n${script}`, { mode: 0o755 })
    install('gnome-session-inhibit', 'exit 1')
    install('systemd-inhibit', `: >${tools}/awake; read _; /bin/rm ${tools}/awake`)
    const allowSleep = await blockDisplaySleep('试验')
    const isAwake = () => readdirSync(tools).includes('awake')
    await expect.poll(isAwake).toBe(true)
    allowSleep()
    await expect.poll(isAwake).toBe(false)
  },
)
