import { expect, test } from 'vitest'
import { ReloadPauses } from './reload-pauses'

test('a page that keeps crashing is reloaded after longer and longer pauses, until it holds for a minute', () => {
  const pauses = new ReloadPauses()
  const crashSeconds = [0, 1, 5, 13, 90, 91]
  expect(crashSeconds.map(second => pauses.afterCrash(second * 1000))).toEqual([0, 1000, 3000, 7000, 0, 1000])
})
