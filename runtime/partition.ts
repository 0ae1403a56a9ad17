import type { Protocol } from 'devtools-protocol'
import { Emitter } from './emitter'
import type { Session } from './engine/protocol'
import type { Cookie, Off, Partition } from './types'

interface CookieEvents {
  changed: { cookie: Cookie; removed: boolean }
}

/** Pages set cookies in bursts, so the comparison waits a moment. */
const checkDelayMs = 100

export class CookiePartition implements Partition {
  readonly #events = new Emitter<CookieEvents>()
  #known = new Map<string, Protocol.Network.Cookie>()
  #timer: NodeJS.Timeout | undefined
  /** Returns a page of the partition's engine, starting the engine if necessary. */
  readonly #page: () => Promise<Session>

  constructor(page: () => Promise<Session>) {
    this.#page = page
  }

  async cookies(url?: string): Promise<Cookie[]> {
    const page = await this.#page()
    const { cookies } = url
      ? await page.send('Network.getCookies', { urls: [url] })
      : await page.send('Storage.getCookies', {})
    return cookies.map(toCookie)
  }

  async setCookie(cookie: Cookie) {
    await (await this.#page()).send('Storage.setCookies', { cookies: [cookie] })
    this.mayHaveChanged()
  }

  onCookieChanged(listener: (e: CookieEvents['changed']) => void): Off {
    return this.#events.on('changed', listener)
  }

  /** The engine has no event for cookie changes, so callers report anything that may have caused one. */
  mayHaveChanged() {
    this.#timer ??= setTimeout(() => void this.#compare().catch(() => {}), checkDelayMs).unref()
  }

  /**
   * Called when the engine has started. The engine forgets the cookies of a session when it ends, but for the user the
   * session lasts as long as the application.
   */
  async start(page: Session) {
    const ofSession = [...this.#known.values()].filter(cookie => cookie.session)
    if (ofSession.length)
      await page.send('Storage.setCookies', {
        cookies: ofSession.map(({ size, session, expires, ...cookie }) => cookie),
      })
    // Existing cookies are recorded, so that they are not reported as changes.
    this.#known = await readCookies(page)
  }

  /** Called before the engine ends. */
  async remember(page: Session) {
    this.#known = await readCookies(page)
  }

  async #compare() {
    this.#timer = undefined
    const before = this.#known
    const now = await readCookies(await this.#page())
    this.#known = now
    for (const { cookie, removed } of cookieChanges(before, now))
      this.#events.emit('changed', { cookie: toCookie(cookie), removed })
  }
}

type Cookies = Map<string, Protocol.Network.Cookie>

async function readCookies(page: Session): Promise<Cookies> {
  const { cookies } = await page.send('Storage.getCookies', {})
  return new Map(
    cookies.map(cookie => {
      const { domain, path, name, partitionKey } = cookie
      return [JSON.stringify([domain, path, name, partitionKey]), cookie]
    }),
  )
}

function* cookieChanges(before: Cookies, now: Cookies) {
  for (const [id, cookie] of before) if (!now.has(id)) yield { cookie, removed: true }
  for (const [id, cookie] of now) if (before.get(id)?.value !== cookie.value) yield { cookie, removed: false }
}

const toCookie = ({ expires, session, ...cookie }: Protocol.Network.Cookie): Cookie => ({
  name: cookie.name,
  value: cookie.value,
  domain: cookie.domain,
  path: cookie.path,
  secure: cookie.secure,
  httpOnly: cookie.httpOnly,
  sameSite: cookie.sameSite,
  expires: session ? undefined : expires,
})
