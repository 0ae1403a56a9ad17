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

test.each<[string, Parameters<typeof responsesOf>, number]>([
  ['nothing is open', [[POST, 9, 'end']], 0],
  [
    'its response is open',
    [
      [POST, 1, 'end'],
      [POST, 9],
    ],
    Infinity,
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
])('when %s, an answer that has stopped growing is waited for again: %#', (_, requests, times) => {
  const responses = responsesOf(...requests)
  let count = 0
  while (count < 50 && responses.mayContinue()) count++
  expect(count).toBe(Math.min(times, 50))
})
