import { expect, test } from 'vitest'
import { AnswerResponses } from './answer-responses'

const POST = { method: 'POST' }
const GET = { method: 'GET' }

/** Lets responses of the given requests arrive. Those with an end are complete. */
function responsesOf(...requests: [request: object, pieces: number, end?: string][]) {
  const responses = new AnswerResponses()
  for (const [requestId, [request, pieces, end]] of requests.entries()) {
    responses.note('Network.requestWillBeSent', { requestId, request })
    for (let i = 0; i < pieces; i++) responses.note('Network.dataReceived', { requestId })
    if (end) responses.note('Network.loadingFinished', { requestId })
  }
  return responses
}

test.each<[string, Parameters<typeof responsesOf>, number, number?]>([
  ['nothing is open', [[POST, 9, 'end']], 0],
  [
    'its response is open',
    [
      [POST, 1, 'end'],
      [POST, 9],
    ],
    6,
  ],
  [
    'its response is arriving',
    [
      [POST, 1, 'end'],
      [POST, 9],
    ],
    12,
    1,
  ],
  [
    'only a subscription is open',
    [
      [POST, 9, 'end'],
      [POST, 2],
    ],
    3,
  ],
  [
    'only something else is open',
    [
      [POST, 9, 'end'],
      [GET, 20],
    ],
    3,
  ],
])('while %s, an answer that has stopped growing is waited for again: %#', (_, requests, times, arriving) => {
  const responses = responsesOf(...requests)
  let count = 0
  while (count < 50 && responses.mayContinue()) {
    count++
    if (arriving) responses.note('Network.dataReceived', { requestId: arriving })
  }
  expect(count).toBe(times)
})

test.each([
  ['the answer', 9, true],
  ['something else', 2, false],
])('a lost connection matters if it was that of %s', async (_, pieces, isLost) => {
  const responses = responsesOf([POST, 5], [GET, pieces])
  responses.note('Network.loadingFailed', { requestId: 1, errorText: 'net::ERR_CONNECTION_RESET' })
  const loss = responses.lost.catch(() => true)
  expect(await Promise.race([loss, new Promise(resolve => setImmediate(resolve, false))])).toBe(isLost)
})
