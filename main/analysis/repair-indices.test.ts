import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { log } from '../base/log'
import { insertBrand, migrateFully } from '../db/testing'
import { buildThreads } from '../knowledge/testing'
import { areIndicesMissing } from './index-aggregation-service'
import { repairIndices } from './repair-indices'
import { addAnswer } from './testing'

test('missing indices are rebuilt in a thread, which does not start when they are complete', async () => {
  const db = new Database(join(temporaryFolder(), 'a.db'))
  onTestFinished(() => void db.close())
  migrateFully(db)
  insertBrand(db, 'brand')
  addAnswer(db, { completed_at: '2024-03-01T00:00:00.000Z', rankings: [['brand', 1]], channels: ['a.test'] })
  const thread = join(
    await buildThreads('main/analysis/repair-indices-thread.ts'),
    'repair-indices-thread.js',
  )
  await repairIndices(db, thread)
  expect(areIndicesMissing(db)).toBe(false)

  // The one-time repair has run by now, so only the backfill can bring these rows back.
  db.exec('DELETE FROM geo_preference_indices')
  await repairIndices(db, thread)
  expect(areIndicesMissing(db)).toBe(false)

  const logged = vi.spyOn(log, 'error').mockReturnValue()
  await repairIndices(db, '/missing.js')
  expect(logged).not.toHaveBeenCalled()
})
