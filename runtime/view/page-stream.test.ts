import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Session } from '../engine/protocol'
import { PageStream } from './page-stream'
import type { TakenPicture } from './picture-queue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const png = (width: number, height: number) => {
  const header = Buffer.alloc(24)
  header.writeUInt32BE(width, 16)
  header.writeUInt32BE(height, 20)
  return header.toString('base64')
}

// A real engine is never slow enough at the right moment.
test('a patch that a busy engine completes late is never shown as the whole page', async () => {
  const screenshots = [png(200, 40), png(800, 600)]
  const session = Object.assign(new EventEmitter(), {
    async send(method: string, options?: { format: string }) {
      if (method !== 'Page.captureScreenshot') return {}
      return options!.format === 'jpeg' ? new Promise(() => {}) : { data: screenshots.shift() }
    },
  }) as unknown as Session
  const shown: TakenPicture[] = []
  const stream = new PageStream(
    session,
    { session: undefined, isInUse: false },
    picture => shown.push(picture),
    async () => {},
  )
  const receive = (data: string, deviceWidth: number, deviceHeight: number) =>
    (session as unknown as EventEmitter).emit('Page.screencastFrame', {
      data,
      sessionId: 1,
      metadata: { deviceWidth, deviceHeight },
    })
  stream.size = { width: 800, height: 600, ratio: 1 }
  stream.setOn(true)
  receive('first', 800, 600)

  for (const height of [40, 60]) {
    const box = { x: 10, y: 10, width: 200, height }
    stream.field = { box, caret: box, isOnScrollingPage: false }
    const patch = stream.showField()
    await vi.advanceTimersByTimeAsync(1000)
    await patch
  }
  receive('late', 200, 40)
  receive('second', 800, 600)
  await vi.advanceTimersByTimeAsync(5000)
  expect(shown.map(({ kind, data }) => `${kind} ${data}`)).toEqual([
    'frame first',
    'frame second',
    `rest ${png(800, 600)}`,
  ])
})
