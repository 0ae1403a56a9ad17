import { getEventListeners } from 'node:events'
import { expect, test } from 'vitest'
import { untilAborted } from './until-aborted'

test('the wait ends with the work or the abort, and leaves no listener on the signal', async () => {
  const controller = new AbortController()
  const { signal } = controller
  expect(await untilAborted(Promise.resolve('done'), signal)).toBe('done')
  await expect(untilAborted(Promise.reject(new Error('failed')), signal)).rejects.toThrow('failed')
  expect(getEventListeners(signal, 'abort')).toEqual([])

  const aborted = untilAborted(new Promise(() => {}), signal)
  controller.abort(new Error('stopped'))
  await expect(aborted).rejects.toThrow('stopped')
  await expect(untilAborted(new Promise(() => {}), signal)).rejects.toThrow('stopped')
})
