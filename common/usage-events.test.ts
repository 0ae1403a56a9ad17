import { expect, test } from 'vitest'
import { attachErrorStackIfNeeded, ERROR_EVENT_NAMES, TRACKING_EVENTS } from './usage-events'

test('the groups join into one catalogue without losing a name', () => {
  expect(new Set(Object.values(TRACKING_EVENTS)).size).toBe(240)
  expect(TRACKING_EVENTS.SYS_APP_QUIT).toBe('sys_app_quit')
  expect(ERROR_EVENT_NAMES.size).toBe(27)
})

test("an error event gets its caller's stack unless it already has one", () => {
  function raiser(properties: Record<string, unknown>, name = 'login_failed') {
    return attachErrorStackIfNeeded(name, properties).error_stack as string
  }
  for (const without of [{}, { error_stack: '' }]) {
    expect(raiser(without).split('\n')[0]).toContain('raiser')
  }
  const longName = 'f'.repeat(5000)
  expect({ [longName]: () => raiser({}) }[longName]()).toHaveLength(4000)
  expect(raiser({ error_stack: 'at the window' })).toBe('at the window')
  expect(raiser({}, 'login_success')).toBeUndefined()
})
