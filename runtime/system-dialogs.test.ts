import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { chooseSavePath } from './system-dialogs'
import type { AppWindow } from './types'

test.runIf(process.platform === 'linux').each([
  ['chooses a path', 'echo /a/b.pdf', '/a/b.pdf'],
  ['is cancelled', 'exit 1', null],
  ['cannot start', 'exit 255', undefined],
])("the system's save dialog %s", async (_, script, outcome) => {
  const tools = mkdtempSync(join(tmpdir(), 'velmora-tools-'))
  writeFileSync(join(tools, 'zenity'), `#!/bin/sh\n${script}`, { mode: 0o755 })
  vi.stubEnv('PATH', tools)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(tools, { recursive: true })
  })
  const parent = { on: () => () => {} } as unknown as AppWindow
  const first = chooseSavePath(parent, 'b.pdf')
  expect(await chooseSavePath(parent, 'a second click')).toBe(null)
  expect(await first).toBe(outcome)
})
