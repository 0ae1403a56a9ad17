import { afterEach, beforeEach, expect, test } from 'vitest'
import { sanitizePath } from '../telemetry/event-context'
import { handleProcessErrors } from './process-errors'

let reported: [string, Record<string, unknown> | undefined][]
let saves = 0
const others = {
  uncaughtException: process.listeners('uncaughtException'),
  unhandledRejection: process.listeners('unhandledRejection'),
}

beforeEach(() => {
  reported = []
  saves = 0
  // The test runner's own handlers would report these errors as test failures.
  process.removeAllListeners('uncaughtException').removeAllListeners('unhandledRejection')
  handleProcessErrors({
    track: (name, properties) => reported.push([name, properties]),
    trackSslAnomalyIfAny() {},
    savePendingEventsSync: () => saves++,
  })
})
afterEach(() => {
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.removeAllListeners(event)
    for (const listener of others[event]) process.on(event, listener as () => void)
  }
})

const later = () => new Promise(resolve => setTimeout(resolve, 5))

test('an exception in a timer is reported once, whatever was thrown, and the process continues', async () => {
  const portTaken = Object.assign(new Error('listen EADDRINUSE'), { code: 'EADDRINUSE', port: 9222 })
  const noModule = Object.assign(new Error('not a shared object'), { code: 'ERR_DLOPEN_FAILED' })
  for (const thrown of [portTaken, noModule, null])
    setTimeout(() => {
      throw thrown
    })
  void Promise.reject('reason')
  await later()

  expect(reported.map(([name]) => name).sort()).toEqual([
    'sys_native_load_failure',
    'sys_port_bind_collision',
    ...Array(4).fill('sys_unhandled_exception'),
  ])
  expect(Object.fromEntries(reported)).toMatchObject({
    sys_port_bind_collision: { target_port: 9222, service_name: 'cdp_debugger' },
    sys_native_load_failure: { module_name: 'better-sqlite3', error_code: 'ERR_DLOPEN_FAILED' },
  })
  expect(reported.map(([, properties]) => properties?.error_message)).toContain('reason')
  expect(saves).toBe(4)
})

test.each([
  ['at /Users/ann/x.js:1', 'at [USER_HOME]/x.js:1'],
  ['at c:\\users\\ann lee\\x.js', 'at [USER_HOME]\\x.js'],
  ['at /home/ann/x.js', 'at /home/ann/x.js'],
])('%s', (text, cleared) => {
  expect(sanitizePath(text)).toBe(cleared)
})
