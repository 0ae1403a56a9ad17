import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { Emitter } from '../emitter'
import type { Session } from '../engine/protocol'
import type { WebViewEvents } from '../types'
import { PageLoads } from './page-loads'

/** Opens a page whose main frame is "page". */
function open() {
  const replies: string[] = []
  const session = Object.assign(new EventEmitter(), {
    send: async (method: string) => void replies.push(method),
  })
  const events = new Emitter<WebViewEvents>()
  const loads = new PageLoads(session as unknown as Session, 'page', events, () => {})
  return { session, replies, events, loads }
}

test('a page goes on loading, and keeps its address, while a frame in it loads and navigates', async () => {
  const { session, events, loads } = open()
  const told: string[] = []
  events.on('willNavigate', ({ url }) => told.push(`asks for ${url}`))
  events.on('didNavigateInPage', ({ url }) => told.push(`moves to ${url}`))
  events.on('didFinishLoad', () => told.push('has loaded'))
  /** Lets a frame show a document, ask for another one and end its loading. */
  async function load(frameId: string) {
    const url = `https://${frameId}.test/`
    session.emit('Page.frameStartedLoading', { frameId })
    session.emit('Page.frameNavigated', { frame: { id: frameId, url } })
    session.emit('Page.navigatedWithinDocument', { frameId, url: `${url}#a` })
    session.emit('Page.frameRequestedNavigation', { frameId, url: `${url}next`, disposition: 'currentTab' })
    if (frameId === 'page') await load('frame')
    expect([loads.url, loads.isLoading]).toEqual(['https://page.test/#a', true])
    session.emit('Page.frameStoppedLoading', { frameId })
    await new Promise(setImmediate)
  }
  await load('page')
  expect(loads.isLoading).toBe(false)
  expect(told).toEqual(['moves to https://page.test/#a', 'asks for https://page.test/next', 'has loaded'])
})

test.each([
  { location: '/next', asked: 'https://site.test/next', isFollowed: true },
  { location: 'http://other.test/', asked: 'http://other.test/', isFollowed: true },
  { location: 'https://refused.test/', asked: 'https://refused.test/', isFollowed: false },
  { location: 'weixin://dl/login', asked: 'weixin://dl/login', isFollowed: false },
  { location: 'file:///etc/passwd', asked: 'file:///etc/passwd', isFollowed: false },
])('a page follows a redirect to $location: $isFollowed', async ({ location, asked, isFollowed }) => {
  const { session, replies, events, loads } = open()
  const redirects: string[] = []
  events.on('willRedirect', ({ url, preventDefault }) => {
    redirects.push(url)
    if (url.includes('refused')) preventDefault()
  })
  await loads.intercept(session as unknown as Session)
  replies.length = 0
  for (const frameId of ['page', 'frame'])
    session.emit('Fetch.requestPaused', {
      frameId,
      request: { url: 'https://site.test/' },
      responseStatusCode: 302,
      responseHeaders: [{ name: 'Location', value: location }],
    })
  // The listeners decide about the page only, but no frame may leave the web either.
  const isWeb = asked.startsWith('http')
  expect(redirects).toEqual([asked])
  expect(replies).toEqual(
    [isFollowed, isWeb].map(continues => (continues ? 'Fetch.continueRequest' : 'Fetch.failRequest')),
  )
})
