import { expect, test } from 'vitest'
import { AsyncSemaphore } from './async-semaphore'

/** Requests a lease for each owner and records the order in which the leases are granted. */
function queue(limit: number, owners: string[]) {
  const semaphore = new AsyncSemaphore(limit)
  const granted: string[] = []
  const ask = (owner: string) => void semaphore.acquire(owner).then(() => granted.push(owner))
  owners.forEach(ask)
  const after = async (change: () => void) => {
    change()
    await Promise.resolve()
    return { granted: granted.join(''), active: semaphore.active(), pending: semaphore.pending() }
  }
  return { semaphore, ask, after }
}

test('leases are granted in request order, and a waiter can cancel', async () => {
  const { semaphore, after } = queue(2, ['A', 'B', 'C', 'D'])
  expect(await after(() => {})).toEqual({ granted: 'AB', active: 2, pending: 2 })
  expect(await after(() => semaphore.release('A'))).toEqual({ granted: 'ABC', active: 2, pending: 1 })
  expect(await after(() => semaphore.release('D'))).toEqual({ granted: 'ABC', active: 2, pending: 0 })
  expect(await after(() => semaphore.release('B'))).toEqual({ granted: 'ABC', active: 1, pending: 0 })
  expect(await after(() => semaphore.release('nobody'))).toEqual({ granted: 'ABC', active: 1, pending: 0 })
})

test('cleaning up after a dead worker releases its leases and cancels its waits', async () => {
  const { semaphore, after } = queue(2, ['w1:a', 'w1:b', 'w1:c', 'X', 'Y', 'Z'])
  expect(await after(() => semaphore.cleanupByPrefix('w1:'))).toEqual({
    granted: 'w1:aw1:bXY',
    active: 2,
    pending: 1,
  })
})

test('callers that share an owner id are still admitted one at a time', async () => {
  const { semaphore, ask, after } = queue(1, ['E'])
  expect(await after(() => ask('E'))).toEqual({ granted: 'E', active: 1, pending: 1 })
  expect(await after(() => semaphore.release('E'))).toEqual({ granted: 'EE', active: 1, pending: 0 })
})
