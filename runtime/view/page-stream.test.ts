import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Session } from '../engine/protocol'
import { PageStream } from './page-stream'
import { PictureQueue, type TakenPicture } from './picture-queue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const png = (width: number, height: number) => {
  const header = Buffer.alloc(24)
  header.writeUInt32BE(width, 16)
  header.writeUInt32BE(height, 20)
  return header
}

const field = (width: number, height: number) => {
  const box = { x: 10, y: 10, width, height }
  return { box, caret: box, isOnScrollingPage: false }
}

/** Streams a page of 800 × 600 from an engine that takes its screenshots with `capture`. */
function openStream(capture: (format: string) => unknown, start = async () => ({})) {
  const commands: string[] = []
  const session = Object.assign(new EventEmitter(), {
    async send(method: string, options?: { format: string }) {
      commands.push(method.replace('Page.', ''))
      if (method === 'Page.startScreencast') return start()
      return method === 'Page.captureScreenshot' ? capture(options!.format) : {}
    },
  })
  const shown: TakenPicture[] = []
  const stream = new PageStream(
    session as unknown as Session,
    { session: undefined, isInUse: false },
    picture => shown.push(picture),
    async () => {},
  )
  stream.size = { width: 800, height: 600, ratio: 1 }
  stream.setOn(true)
  return {
    stream,
    takeCommands: () => commands.splice(0).filter(command => command !== 'screencastFrameAck'),
    shown: () =>
      shown.map(({ kind, data, isBehindPatch }) => `${kind} ${data}${isBehindPatch ? ' behind' : ''}`),
    receive: (data: string, deviceWidth = 800, deviceHeight = 600, takenAt = Date.now()) =>
      session.emit('Page.screencastFrame', {
        data: Buffer.from(data),
        sessionId: 1,
        metadata: { deviceWidth, deviceHeight, timestamp: takenAt / 1000 },
      }),
  }
}

test('each key shows its field at once, over frames from before it, and the whole page once typing pauses', async () => {
  const sharp = png(800, 600)
  const { stream, shown, receive, takeCommands } = openStream(format => ({
    data: format === 'png' ? sharp : Buffer.from('field'),
  }))
  receive('before')
  stream.field = field(200, 40)
  await vi.advanceTimersByTimeAsync(100)
  takeCommands()

  const beforeKey = Date.now() - 1
  stream.holdFrames()
  expect(takeCommands()).toEqual(['stopScreencast'])
  // The second key comes while the field is being captured.
  await Promise.all([stream.showField(), stream.showField()])
  expect(takeCommands()).toEqual([
    'captureScreenshot',
    'captureScreenshot',
    'Input.synthesizeScrollGesture',
    'startScreencast',
  ])
  receive('late', 800, 600, beforeKey)
  receive('late', 800, 600, beforeKey)
  await vi.advanceTimersByTimeAsync(500)
  receive('next')
  expect(shown()).toEqual(['frame before', 'patch field', 'patch field', 'frame late behind', 'frame next'])
  await vi.advanceTimersByTimeAsync(2000)
  expect(shown().slice(5)).toEqual([`rest ${sharp}`])

  // The page hangs and never acknowledges the next key.
  takeCommands()
  stream.holdFrames()
  await vi.advanceTimersByTimeAsync(2000)
  expect(takeCommands().slice(0, 2)).toEqual(['stopScreencast', 'startScreencast'])

  stream.setOn(false)
  receive('unseen')
  await stream.showField()
  await vi.advanceTimersByTimeAsync(5000)
  expect(takeCommands().slice(-1)).toEqual(['stopScreencast'])
  expect(shown()).not.toContain('frame unseen')
})

test('a field that grows with its text is shown with the whole page before it is patched again', async () => {
  const { stream, shown, receive, takeCommands } = openStream(() => {
    stream.field = field(200, 60)
    return { data: Buffer.from('field') }
  })
  const type = () => {
    stream.holdFrames()
    return stream.showField()
  }
  stream.field = field(200, 40)
  const beforeKey = Date.now() - 1
  await type()
  receive('late', 800, 600, beforeKey)
  await type()
  expect(takeCommands().filter(command => command === 'captureScreenshot')).toHaveLength(1)
  receive('whole')
  await type()
  expect(shown()).toEqual(['frame late behind', 'frame whole', 'patch field'])
})

test('the whole page follows a key even if the clock is set back', async () => {
  const sharp = png(800, 600)
  const { stream, shown, receive } = openStream(format => ({
    data: format === 'png' ? sharp : Buffer.from('field'),
  }))
  stream.field = field(200, 40)
  stream.holdFrames()
  await stream.showField()
  vi.setSystemTime(Date.now() - 3_600_000)
  receive('next')
  await vi.advanceTimersByTimeAsync(2000)
  receive('later')
  expect(shown().slice(-2)).toEqual([`rest ${sharp}`, 'frame later'])
})

// A real engine is never slow enough at the right moment.
test('a patch that a busy engine completes late is never shown as the whole page', async () => {
  const screenshots = [png(200, 40), png(800, 600)]
  const { stream, shown, receive } = openStream(format =>
    format === 'jpeg' ? new Promise(() => {}) : { data: screenshots.shift() },
  )
  for (const height of [40, 60]) {
    stream.field = field(200, height)
    receive('first')
    const patch = stream.showField()
    await vi.advanceTimersByTimeAsync(1000)
    await patch
  }
  receive('late', 200, 40)
  receive('second')
  await vi.advanceTimersByTimeAsync(5000)
  expect(shown()).toEqual(['frame first', 'frame second', `rest ${png(800, 600)}`])
})

test('a window that fetches slowly gets the newest frame, and over it only the patches that are newer', async () => {
  const queue = new PictureQueue()
  const box = { x: 0, y: 0, width: 9, height: 9 }
  const add = (kind: TakenPicture['kind'], data: string, isBehindPatch = false) =>
    queue.add({ kind, data: Buffer.from(data), box, isBehindPatch })
  const next = async () => (await queue.next()).data.toString()
  const first = next()
  add('frame', '1')
  expect(await first).toBe('1')
  add('frame', '2')
  add('patch', 'a')
  add('patch', 'b')
  add('frame', '3', true)
  expect([await next(), await next(), await next()]).toEqual(['3', 'a', 'b'])
  add('patch', 'c')
  add('rest', '4')
  expect(await next()).toBe('4')
  const last = next()
  queue.end()
  await expect(last).rejects.toThrow('ended')
})

test('a screenshot that a navigation interrupts is taken again, and a page that stays without one says why', async () => {
  vi.useRealTimers()
  const interrupted = new Error('Internal error')
  const replies = [interrupted, interrupted, { data: Buffer.from('picture') }]
  const { stream } = openStream(() => {
    const reply = replies.length > 1 ? replies.shift() : replies[0]
    if (reply instanceof Error) throw reply
    return reply
  })
  expect(Buffer.from(await stream.screenshot()).toString()).toBe('picture')
  replies.splice(0, 1, new Error('The page is gone'))
  await expect(stream.screenshot()).rejects.toThrow('The page is gone')
})

test('a stream that opens during a navigation begins when the next page is there', async () => {
  const start = vi.fn(async () => ({}))
  for (const _ of [1, 2]) start.mockRejectedValueOnce(new Error('Not attached to an active page'))
  const { stream } = openStream(() => ({ data: png(800, 600) }), start)
  await expect.poll(() => start.mock.calls.length).toBe(3)
  stream.setOn(false)
})

test('a resized page is shown even if the engine sends no frame of it, but not while its field is captured', async () => {
  const { stream, shown, takeCommands } = openStream(() => ({ data: png(800, 630) }))
  await vi.advanceTimersByTimeAsync(1000)
  stream.size = { width: 800, height: 630, ratio: 1 }
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown()).toHaveLength(2)
  stream.field = field(200, 40)
  stream.holdFrames()
  takeCommands()
  stream.size = { width: 800, height: 660, ratio: 1 }
  expect(takeCommands()).toEqual([])
})
