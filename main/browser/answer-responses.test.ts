import { expect, test } from 'vitest'
import { AnswerResponses, ResponseHabits } from './answer-responses'

const ANSWER_LENGTH = 500

test.each([
  { while: 'its response has ended', carried: 0, arriving: 0, waits: [0, 0] },
  { while: 'its response is silent', carried: 5000, arriving: 0, waits: [5, 2] },
  { while: 'its response carries heartbeats', carried: 5000, arriving: 100, waits: [5, 2] },
  { while: 'its response carries more', carried: 5000, arriving: 5000, waits: [10, 10] },
  {
    while: 'the response of its continuation is silent',
    earlier: 400,
    carried: 200,
    arriving: 0,
    waits: [5, 2],
  },
  { while: 'only heartbeats arrive', carried: 100, arriving: 100, waits: [0, 0] },
])(
  'an answer that has stopped growing is waited for again while $while',
  ({ earlier, carried, arriving, waits }) => {
    const habits = new ResponseHabits()
    const countWaits = () => {
      const responses = new AnswerResponses('chat.cn', habits, earlier)
      const receive = (dataLength: number) =>
        responses.note('Network.dataReceived', { requestId: 'answer', dataLength })
      if (carried) receive(carried)
      let count = 0
      for (; count < 50 && responses.mayContinue(ANSWER_LENGTH); count++) receive(arriving)
      return count
    }
    expect([countWaits(), countWaits()]).toEqual(waits)
  },
)

test.each([
  ['the answer', 'Fetch', 5000, true],
  ['heartbeats', 'Fetch', 100, false],
  ['a picture', 'Image', 5000, false],
])('a lost connection matters if it carried %s', (_, type, dataLength, matters) => {
  const responses = new AnswerResponses('chat.cn', new ResponseHabits())
  responses.note('Network.requestWillBeSent', { requestId: 1, type })
  responses.note('Network.dataReceived', { requestId: 1, dataLength })
  responses.note('Network.loadingFailed', { requestId: 1, errorText: 'net::ERR_CONNECTION_RESET' })
  const check = () => responses.mayContinue(ANSWER_LENGTH)
  if (matters) expect(check).toThrow('网络中断，回答没有写完')
  else expect(check()).toBe(false)
})

test('an unfinished response is a lost one, unless the site ends every response so', () => {
  const habits = new ResponseHabits()
  const isLost = [false, true, true, false, true].map(isUnfinished => {
    const responses = new AnswerResponses('chat.cn', habits)
    responses.note('Network.dataReceived', { requestId: 1, dataLength: 5000 })
    if (isUnfinished)
      responses.note('Network.loadingFailed', {
        requestId: 1,
        errorText: 'net::ERR_INCOMPLETE_CHUNKED_ENCODING',
      })
    else responses.note('Network.loadingFinished', { requestId: 1 })
    try {
      return responses.mayContinue(ANSWER_LENGTH)
    } catch {
      return 'lost'
    }
  })
  expect(isLost).toEqual([false, 'lost', false, false, 'lost'])
})
