import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/protocol'

/** Shows HTML of ours under an address that exists nowhere else; resolves when it has loaded. */
export async function openOwnPage(
  session: Session,
  url: string,
  html: string,
  headers: Protocol.Fetch.HeaderEntry[] = [],
) {
  session.on('Fetch.requestPaused', ({ requestId }) => {
    session
      .send('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'Content-Type', value: 'text/html; charset=utf-8' }, ...headers],
        body: Buffer.from(html).toString('base64'),
      })
      .catch(() => {})
  })
  const loaded = new Promise<void>((resolve, reject) => {
    // The blank page before it has a load event too, which may come late.
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.url === url) session.on('Page.loadEventFired', () => resolve())
    })
    session.onDetached(() => reject(new Error('The page is gone')))
  })
  // A navigation that begins before this is answered loses events.
  await Promise.all([
    session.send('Page.enable'),
    session.send('Fetch.enable', { patterns: [{ urlPattern: url }] }),
  ])
  await Promise.all([session.send('Page.navigate', { url }), loaded])
}
