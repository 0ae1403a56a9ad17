import { json } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { callApi, startPlatform, startTestService } from '../testing'

interface Limits {
  perMinute: number
  minuteMs: number
  answerMs: number
  headers?: Record<string, string>
}

/** Starts a provider that answers one request at a time and refuses whatever comes too fast. */
async function startSlowProvider({ perMinute, minuteMs, answerMs, headers }: Limits) {
  const answered: string[] = []
  let refusals = 0
  let active = 0
  let sentAt: number[] = []
  const url = await startPlatform(async (request, response) => {
    const { messages }: any = await json(request)
    const now = performance.now()
    sentAt = sentAt.filter(time => time > now - minuteMs)
    if (active || sentAt.length >= perMinute) {
      refusals++
      return void response.writeHead(429, headers).end('{"error":{"message":"Too many requests"}}')
    }
    sentAt.push(now)
    active++
    await sleep(answerMs)
    active--
    const { content } = messages.at(-1)
    answered.push(content)
    const message = { role: 'assistant', content: `答：${content}` }
    response.end(JSON.stringify({ choices: [{ message, finish_reason: 'stop' }] }))
  })
  const service = await startTestService({
    settings: { YUANBAO_URL: url, YUANBAO_KEY: 'sk-key' },
    // A provider that names the wait itself must not be left alone for a whole minute.
    providerMinuteMs: headers ? undefined : minuteMs,
    aiSearchTimeoutMs: 1000,
  })
  const { access_token: token } = await service.signUp('lin')
  return {
    answered,
    countRefusals: () => refusals,
    ask: (query: string, signal?: AbortSignal) =>
      callApi(service, 'v1/ai-search/yuanbao/chat', { token, json: { query }, signal }),
    chat: (content: string) =>
      callApi(service, 'v1/llm/chat/completions', { token, json: { messages: [{ role: 'user', content }] } }),
  }
}

test('twenty questions are answered once each by a provider that takes three a minute, one at a time', async () => {
  const { ask, answered, countRefusals } = await startSlowProvider({
    perMinute: 3,
    minuteMs: 600,
    answerMs: 20,
  })
  const questions = Array.from({ length: 20 }, (_, i) => `问题${i}`)
  const waiting = questions.values()
  const replies: string[] = []
  const askOneByOne = async () => {
    for (const question of waiting) replies.push((await ask(question)).data?.answer)
  }
  await Promise.all(Array.from({ length: 5 }, askOneByOne))
  expect(replies.sort()).toEqual(questions.map(question => `答：${question}`).sort())
  expect(answered).toHaveLength(20)
  // Some are refused at first, while the limits are unknown, and some whenever the queue has become too fast.
  expect(countRefusals()).toBeLessThan(20)
})

test('a single refusal costs seconds, however many requests follow', async () => {
  let requests = 0
  const url = await startPlatform((_, response) => {
    if (++requests === 2)
      response.writeHead(429).end('{"error":{"message":"Request rate increased too quickly"}}')
    else response.end('{"choices":[{"message":{"content":"好"},"finish_reason":"stop"}]}')
  })
  const minuteMs = 6000
  const service = await startTestService({
    settings: { YUANBAO_URL: url, YUANBAO_KEY: 'sk-key' },
    providerMinuteMs: minuteMs,
  })
  const { access_token: token } = await service.signUp('lin')
  const startedAt = performance.now()
  for (let i = 0; i < 12; i++)
    await callApi(service, 'v1/ai-search/yuanbao/chat', { token, json: { query: '你好' } })
  expect(requests).toBe(13)
  expect(performance.now() - startedAt).toBeLessThan(minuteMs)
})

test('the agent goes before the questions, and a question that nobody waits for leaves the queue', async () => {
  const headers = { 'Retry-After': '1' }
  const { ask, chat, answered } = await startSlowProvider({
    perMinute: 1,
    minuteMs: 1000,
    answerMs: 20,
    headers,
  })
  await ask('第一问')
  const questions = [ask('第二问'), ask('第三问')]
  const cancelled = new AbortController()
  const abandoned = ask('没人等的问题', cancelled.signal).catch(() => {})
  await sleep(300)
  cancelled.abort()
  await Promise.all([abandoned, chat('你好'), ...questions])
  expect(answered.slice(0, 2)).toEqual(['第一问', '你好'])
  expect(answered.slice(2).sort()).toEqual(['第三问', '第二问'])
})

test('a question that the provider always refuses as too fast fails alone', async () => {
  const url = await startPlatform(async (request, response) => {
    const { messages }: any = await json(request)
    const { content } = messages.at(-1)
    if (content === '太长') response.writeHead(429).end('{"error":{"message":"TPM limit reached"}}')
    else response.end(JSON.stringify({ choices: [{ message: { content }, finish_reason: 'stop' }] }))
  })
  const service = await startTestService({
    settings: { YUANBAO_URL: url, YUANBAO_KEY: 'sk-key' },
    providerMinuteMs: 300,
  })
  const { access_token: token } = await service.signUp('lin')
  const ask = async (query: string) =>
    (await callApi(service, 'v1/ai-search/yuanbao/chat', { token, json: { query } })).status
  const asked = ['太长', '一', '二', '三', '四', '五'].map(ask)
  await sleep(100)
  const later = ['六', '七'].map(ask)
  expect(await Promise.all([...asked, ...later])).toEqual([429, 200, 200, 200, 200, 200, 200, 200])
})
