import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MS_PER_DAY } from '../../common/business-day'
import { startPlatform, startTestService } from '../../service/testing'
import { IndexAggregationService } from './index-aggregation-service'
import { SearchResultAnalysisService } from './search-result-analysis-service'
import { addAnswer, openAnalysisTest } from './testing'

/** Queues so many answers for the local service, whose model answers with the given status. */
async function openQueue(answers: number, statusOf: (answer: number) => number, answerMs = 20) {
  const asked: number[] = []
  let active = 0
  let mostActive = 0
  const url = await startPlatform(async (request, response) => {
    const { messages }: any = await json(request)
    const number = Number(/第(\d+)条/.exec(messages.at(-1).content)![1])
    asked.push(number)
    mostActive = Math.max(mostActive, ++active)
    await new Promise(resolve => setTimeout(resolve, answerMs))
    active--
    response.statusCode = statusOf(number)
    response.end(JSON.stringify({ choices: [{ message: { content: '{"summary":"摘要"}' } }] }))
  })
  let hours = 0
  const service = await startTestService({
    settings: { ANALYSIS_URL: url, ANALYSIS_MODEL: 'm', ANALYSIS_KEY: 'k' },
    now: () => Date.now() + hours * 3_600_000,
    accessTokenSeconds: 1e6,
  })
  const { access_token: token } = await service.signUp('lin')
  const { db, repositories } = openAnalysisTest()
  const { jobRepo } = repositories
  const runner = new SearchResultAnalysisService({
    ...repositories,
    indexAggregationService: new IndexAggregationService(repositories),
    getAccessToken: async () => token,
    forceRefreshAccessToken: async () => token,
    getUserId: () => 'lin',
    serverUrl: service.url,
    isServiceLocal: true,
  })
  for (let i = 1; i <= answers; i++)
    jobRepo.create({
      search_result_id: addAnswer(db, { result_content: `第${i}条。` }),
      brand_id: 'brand',
    })
  const passHours = (count: number) => void (hours += count)
  return { runner, jobRepo, asked, passHours, getMostActive: () => mostActive }
}

test.each([500, 403])(
  'answers that the model refuses for ever with status %i hold up no other',
  async status => {
    const { runner, asked, getMostActive } = await openQueue(45, answer => (answer % 3 ? 200 : status))
    const refused = { brand: { count: 15, reason: expect.stringContaining(`HTTP ${status}`) } }
    await vi.waitFor(
      async () => {
        await runner.processNext()
        const rest = { waiting: { brand: 15 }, obstacle: null, refused, minutesLeft: null }
        expect(runner.describeQueue()).toEqual(rest)
      },
      { timeout: 20_000 },
    )
    expect(asked).toHaveLength(45)
    expect(getMostActive()).toBeGreaterThan(1)
  },
)

test('the next answers are sent soon after the earlier ones are done, although the queue is checked every half minute', async () => {
  const { runner, asked } = await openQueue(15, () => 200, 500)
  runner.start()
  onTestFinished(() => runner.stop())
  await runner.processNext()
  expect(asked.length).toBeLessThanOrEqual(10)
  await expect.poll(() => runner.describeQueue().waiting, { timeout: 20_000 }).toEqual({})
  expect(asked).toHaveLength(15)
})

test('after a breakdown of the model, its answers are analysed within a few checks of the queue', async () => {
  let status = 502
  const { runner, passHours } = await openQueue(30, () => status)
  await vi.waitFor(
    async () => {
      await runner.processNext()
      expect(runner.describeQueue().refused.brand?.count).toBe(30)
    },
    { timeout: 20_000 },
  )
  status = 200
  passHours(24)
  let checks = 0
  for (; runner.describeQueue().waiting.brand; checks++) {
    await runner.processNext()
    await new Promise(resolve => setTimeout(resolve, 200))
  }
  expect(checks).toBeLessThan(10)
})

test('an answer that has waited for its turn for days is not given up', async () => {
  const { runner, jobRepo } = await openQueue(1, () => 200, 500)
  await runner.processNext()
  vi.useFakeTimers({ now: Date.now() + 2 * MS_PER_DAY, toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  for (let polls = 0; polls < 12; polls++) await runner.processNext()
  expect(jobRepo.list()).not.toMatchObject([{ status: 'failed' }])
})

test('a key without credit stops the queue before it has sent every answer', async () => {
  const { runner, asked } = await openQueue(50, () => 402)
  await vi.waitFor(async () => {
    await runner.processNext()
    expect(runner.describeQueue().obstacle).toContain('余额不足')
  })
  await runner.processNext()
  expect(runner.describeQueue()).toMatchObject({ waiting: { brand: 50 }, refused: {} })
  expect(asked.length).toBeLessThanOrEqual(10)
})
