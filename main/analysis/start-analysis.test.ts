import { afterEach, expect, test, vi } from 'vitest'
import { areIndicesMissing, IndexAggregationService } from './index-aggregation-service'
import { stopSearchResultAnalysisService } from './search-result-analysis-service'
import { startAnalysis } from './start-analysis'
import { addAnswer, openAnalysisTest } from './testing'

afterEach(stopSearchResultAnalysisService)

test('missing indices are rebuilt at start-up, and complete ones are left alone', () => {
  const { db, repositories } = openAnalysisTest()
  expect(areIndicesMissing(db)).toBe(false)
  const completed = { status: 'completed', completed_at: '2024-03-01T00:00:00.000Z' } as const
  addAnswer(db, { ...completed, rankings: [['brand', 1]], channels: ['a.test'] })
  expect(areIndicesMissing(db)).toBe(true)

  startAnalysis(repositories, '/nowhere', () => {})
  expect(areIndicesMissing(db)).toBe(false)
  const rebuild = vi.spyOn(IndexAggregationService.prototype, 'backfillIndices')
  startAnalysis(repositories, '/nowhere', () => {})
  expect(rebuild).not.toHaveBeenCalled()

  db.exec('DELETE FROM geo_preference_indices')
  expect(areIndicesMissing(db)).toBe(true)
  // The one-time repair has run by now, so only the backfill can bring these rows back.
  startAnalysis(repositories, '/nowhere', () => {})
  expect(areIndicesMissing(db)).toBe(false)
  db.close()
})
