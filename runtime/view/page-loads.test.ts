import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { Emitter } from '../emitter'
import type { Session } from '../engine/protocol'
import type { WebViewEvents } from '../types'
import { PageLoads } from './page-loads'

test.each([
  { location: '/next', asked: 'https://site.test/next', isFollowed: true },
  { location: 'http://other.test/', asked: 'http://other.test/', isFollowed: true },
  { location: 'https://refused.test/', asked: 'https://refused.test/', isFollowed: false },
  { location: 'weixin://dl/login', asked: 'weixin://dl/login', isFollowed: false },
  { location: 'file:///etc/passwd', asked: 'file:///etc/passwd', isFollowed: false },
])('a page follows a redirect to $location: $isFollowed', async ({ location, asked, isFollowed }) => {
  const replies: string[] = []
  const session = Object.assign(new EventEmitter(), {
    send: async (method: string) => void replies.push(method),
  })
  const events = new Emitter<WebViewEvents>()
  const redirects: string[] = []
  events.on('willRedirect', ({ url, preventDefault }) => {
    redirects.push(url)
    if (url.includes('refused')) preventDefault()
  })
  const loads = new PageLoads(session as unknown as Session, 'page', events, () => {})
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
