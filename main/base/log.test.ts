import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { EOL, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createScopedLogger, initializeLogger, log } from './log'

const userData = mkdtempSync(join(tmpdir(), 'log-'))
const logs = join(userData, 'logs')
const original = { ...console }
const read = (name: string) => readFileSync(join(logs, name), 'utf8').replaceAll(EOL, '\n')

beforeAll(() => {
  mkdirSync(logs)
  for (const [name, days] of [
    ['old.log', 31],
    ['recent.log', 29],
    ['old.txt', 31],
  ] as const) {
    writeFileSync(join(logs, name), '')
    const time = Date.now() / 1000 - days * 86_400
    utimesSync(join(logs, name), time, time)
  }
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.stubEnv('LOG_LEVEL', 'trace')
  log.transports.console.writeFn = () => {}
  initializeLogger(userData)
})

afterAll(() => {
  vi.useRealTimers()
  log.errorHandler.stopCatching()
  Object.assign(console, original)
  rmSync(userData, { recursive: true })
})

test('only log files older than 30 days are deleted', () => {
  expect(readdirSync(logs)).toEqual(expect.arrayContaining(['recent.log', 'old.txt']))
  expect(readdirSync(logs)).not.toContain('old.log')
})

test('a log line contains time, level and text, and goes to the file for its local date', () => {
  vi.setSystemTime(new Date(2026, 2, 1, 23, 59, 59, 7))
  log.warn('[ipc-wrapper] 100%s', 'of', { a: 1 })
  createScopedLogger('Scope', 'one', '', 'three').info('text')
  log.debug('not at this level')
  vi.setSystemTime(new Date(2026, 2, 2))
  console.error('[x]', new Error('reason'))

  expect(read('2026-03-01.log')).toBe(
    '[2026-03-01 23:59:59.007] [warn] [ipc-wrapper] 100%s of { a: 1 }\n' +
      '[2026-03-01 23:59:59.007] [info] [Scope][one][three] text\n',
  )
  expect(read('2026-03-02.log')).toMatch(/^\[2026-03-02 00:00:00\.000\] \[error\] \[x\] Error: reason\n +at /)
})

test('no file grows beyond 10 MiB and no line is lost', () => {
  vi.setSystemTime(new Date(2026, 2, 3))
  for (let i = 0; i < 150; i++) log.info(`line ${i} `, '字'.repeat(i ? 70_000 : 4_000_000))
  const files = readdirSync(logs).filter(name => name.startsWith('2026-03-03'))
  expect(files).toHaveLength(4)
  for (const name of files) expect(statSync(join(logs, name)).size).toBeLessThanOrEqual(10 * 1024 * 1024)
  expect(
    files
      .map(read)
      .join('')
      .match(/line \d+/g),
  ).toHaveLength(150)
})
