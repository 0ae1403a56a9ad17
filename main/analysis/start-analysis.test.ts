import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { callApi, startTestService, temporaryFolder } from '../../service/testing'
import { signIn } from '../search/testing-searches'
import {
  getSearchResultAnalysisService,
  stopSearchResultAnalysisService,
} from './search-result-analysis-service'
import { startAnalysis } from './start-analysis'
import { addAnswer, openAnalysisTest } from './testing'

afterEach(stopSearchResultAnalysisService)

async function setUp() {
  const service = await startTestService()
  vi.stubEnv('VELMORA_SERVICE_URL', service.url)
  onTestFinished(() => void vi.unstubAllEnvs())
  return { service, userDataDir: temporaryFolder(), ...openAnalysisTest() }
}

test('what earlier runs left is analysed for the signed-in account, and the window learns how much is open', async () => {
  const { service, userDataDir, db, repositories } = await setUp()
  const { jobRepo } = repositories
  const [interrupted, signedOut, refused] = ['好。', '很好。', '不行。'].map(result_content =>
    jobRepo.create({ search_result_id: addAnswer(db, { result_content }), brand_id: 'brand' }),
  )
  jobRepo.acquireNextPending()
  jobRepo.markFailed(signedOut!.id, 'AUTH_REFRESH_FAILED: 过期')
  jobRepo.markFailed(refused!.id, '不行')
  const heard: unknown[] = []
  startAnalysis(repositories, { userDataDir, isServiceLocal: false }, (...event) => heard.push(event))
  const runner = getSearchResultAnalysisService()
  await runner.processNext()
  expect(heard).toEqual([
    ['analysis:queue-checked', { waiting: { brand: 2 }, obstacle: null, refused: {}, minutesLeft: null }],
  ])

  signIn(userDataDir, await service.signUp('lin'))
  service.misbehave('POST /api/v1/deep-analysis/jobs', { status: 401, times: 1 })
  await vi.waitFor(
    async () => {
      await runner.processNext()
      expect(heard.at(-1)).toEqual([
        'analysis:queue-checked',
        { waiting: {}, obstacle: null, refused: {}, minutesLeft: null },
      ])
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

test('an answer is not given up because the token cannot be renewed for the moment', async () => {
  const { service, userDataDir, db, repositories } = await setUp()
  signIn(userDataDir, await service.signUp('lin'))
  const { jobRepo } = repositories
  const { id } = jobRepo.create({
    search_result_id: addAnswer(db, { result_content: '好。' }),
    brand_id: 'brand',
  })
  service.misbehave('POST /api/v1/deep-analysis/jobs', { status: 401 })
  service.misbehave('POST /api/v1/auth/refresh', { status: 502 })
  startAnalysis(repositories, { userDataDir, isServiceLocal: false }, () => {})
  await getSearchResultAnalysisService().processNext()
  expect(jobRepo.get(id)).toMatchObject({ status: 'pending', attempts: 0 })
  db.close()
})

test.each([
  ['the sign-in has ended', 'lin'],
  ['another account has signed in', 'wang'],
])('an answer that was sent for analysis is analysed although %s', async (_, nextAccount) => {
  const { service, userDataDir, db, repositories } = await setUp()
  const { jobRepo } = repositories
  const answer = addAnswer(db, { result_content: '好。' })
  const { id } = jobRepo.create({ search_result_id: answer, brand_id: 'brand' })
  const session = await service.signUp('lin')
  signIn(userDataDir, session)
  startAnalysis(repositories, { userDataDir, isServiceLocal: false }, () => {})
  const runner = getSearchResultAnalysisService()
  await runner.processNext()
  if (nextAccount === 'lin') {
    await callApi(service, 'v1/auth/logout', { json: {}, token: session.access_token })
    await runner.processNext()
    expect(jobRepo.get(id).last_error).toMatch('AUTH_REFRESH_FAILED')
  }

  signIn(userDataDir, await service.signUp(nextAccount))
  await vi.waitFor(
    async () => {
      await runner.processNext()
      expect(jobRepo.get(id).status).toBe('completed')
    },
    { timeout: 10_000 },
  )
  db.close()
})
