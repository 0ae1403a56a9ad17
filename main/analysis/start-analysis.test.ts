import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { startTestService, temporaryFolder } from '../../service/testing'
import { signIn } from '../search/testing-searches'
import { areIndicesMissing, IndexAggregationService } from './index-aggregation-service'
import {
  getSearchResultAnalysisService,
  stopSearchResultAnalysisService,
} from './search-result-analysis-service'
import { repairIndices, startAnalysis } from './start-analysis'
import { addAnswer, openAnalysisTest } from './testing'

afterEach(stopSearchResultAnalysisService)

test('missing indices are rebuilt at start-up, and complete ones are left alone', () => {
  const { db, repositories } = openAnalysisTest()
  expect(areIndicesMissing(db)).toBe(false)
  const completed = { status: 'completed', completed_at: '2024-03-01T00:00:00.000Z' } as const
  addAnswer(db, { ...completed, rankings: [['brand', 1]], channels: ['a.test'] })
  expect(areIndicesMissing(db)).toBe(true)

  repairIndices(repositories)
  expect(areIndicesMissing(db)).toBe(false)
  const rebuild = vi.spyOn(IndexAggregationService.prototype, 'backfillIndices')
  repairIndices(repositories)
  expect(rebuild).not.toHaveBeenCalled()

  db.exec('DELETE FROM geo_preference_indices')
  expect(areIndicesMissing(db)).toBe(true)
  // The one-time repair has run by now, so only the backfill can bring these rows back.
  repairIndices(repositories)
  expect(areIndicesMissing(db)).toBe(false)
  db.close()
})

test('what earlier runs left is analysed for the signed-in account, and the window learns how much is open', async () => {
  const service = await startTestService()
  vi.stubEnv('VELMORA_SERVICE_URL', service.url)
  onTestFinished(() => void vi.unstubAllEnvs())
  const userDataDir = temporaryFolder()
  const { db, repositories } = openAnalysisTest()
  const { jobRepo } = repositories
  const [interrupted, signedOut, refused] = ['好。', '很好。', '不行。'].map(result_content =>
    jobRepo.create({ search_result_id: addAnswer(db, { result_content }), brand_id: 'brand' }),
  )
  jobRepo.acquireNextPending()
  jobRepo.markFailed(signedOut!.id, 'AUTH_REFRESH_FAILED: 过期')
  jobRepo.markFailed(refused!.id, '不行')
  const heard: unknown[] = []
  startAnalysis(repositories, userDataDir, (...event) => heard.push(event))
  const runner = getSearchResultAnalysisService()
  await runner.processNext()
  expect(heard).toEqual([['analysis:queue-checked', { brand: 2 }]])

  signIn(userDataDir, await service.signUp('lin'))
  service.misbehave('POST /api/v1/deep-analysis/jobs', { status: 401, times: 1 })
  await vi.waitFor(
    async () => {
      await runner.processNext()
      expect(heard.at(-1)).toEqual(['analysis:queue-checked', {}])
    },
    { timeout: 20_000 },
  )
  expect([interrupted, signedOut, refused].map(job => jobRepo.get(job!.id).status)).toEqual([
    'completed',
    'completed',
    'failed',
  ])
  db.close()
})
