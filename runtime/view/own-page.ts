import type { Protocol } from 'devtools-protocol'
import type { Session } from '../engine/protocol'

/** Loads our own HTML under an intercepted address. Resolves when it has loaded. */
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
        body: Buffer.from(html),
      })
      .catch(() => {})
  })
  const loaded = new Promise<void>((resolve, reject) => {
    // The initial blank page also fires a load event, which may arrive late.
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.url === url) session.on('Page.loadEventFired', () => resolve())
    })
    session.onDetached(() => reject(new Error('The page is gone')))
  })
  // If the page closes early, one of these commands fails first and nothing awaits the load.
  loaded.catch(() => {})
  // These commands must complete first, or events of the navigation are lost.
  await Promise.all([
    session.send('Page.enable'),
    session.send('Fetch.enable', { patterns: [{ urlPattern: url }] }),
  ])
  await Promise.all([session.send('Page.navigate', { url }), loaded])
}
