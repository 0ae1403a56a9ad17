import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { showStartingWhileSlow } from './starting-window'
import { TestApplication } from './testing'

test('a notice shows while a large database opens, but not for a small or a new one', async () => {
  const application = new TestApplication()
  application.userDataPath = temporaryFolder()
  const database = join(application.userDataPath, 'velmora.db')
  showStartingWhileSlow(application.asApplication)()
  writeFileSync(database, '')
  truncateSync(database, 99 * 2 ** 20)
  showStartingWhileSlow(application.asApplication)()
  expect(application.opened).toEqual([])

  truncateSync(database, 100 * 2 ** 20)
  const end = showStartingWhileSlow(application.asApplication)
  expect(application.opened.map(({ isDestroyed }) => isDestroyed)).toEqual([false])
  end()
  await expect.poll(() => application.windows.all()).toEqual([])
})
