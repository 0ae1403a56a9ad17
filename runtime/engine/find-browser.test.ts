import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findBrowser } from './find-browser.mjs'

test.each([
  ['linux', 'PATH', 'chromium'],
  ['win32', 'LOCALAPPDATA', 'Google\\Chrome\\Application\\chrome.exe'],
  ['win32', 'PROGRAMFILES(X86)', 'Microsoft\\Edge\\Application\\msedge.exe'],
] as const)('on %s a browser is found through %s alone', (platform, variable, name) => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const program = join(folder, name)
  writeFileSync(program, '')
  chmodSync(program, 0o755)
  expect(findBrowser({ [variable]: folder }, platform)).toBe(program)
})
