import { attachErrorStackIfNeeded, type Track } from '../../common/usage-events'
import { desktopAPI, isDesktopMode } from '../bridge'

/** Sends a request to the main process. Failures are logged and never thrown. */
async function send(what: string, request: () => Promise<{ error?: { message: string } }>) {
  try {
    const { error } = await request()
    if (error) console.error(`[Tracker] IPC ${what} failure:`, error.message)
  } catch (error) {
    console.error(`[Tracker] IPC ${what} failure:`, error)
  }
}

const track: Track = (name, properties = {}) => {
  if (!isDesktopMode()) return console.warn('[Tracker] No bridge, event not sent:', name)
  const complete = attachErrorStackIfNeeded(name, properties)
  console.debug('[Tracker] Tracing:', name, complete)
  void send('track', () => desktopAPI.tracking.track(name, complete))
}

/** The page's interface to usage analytics, which the main process stores and sends. No method ever throws. */
export const tracker = {
  /** Records an event without waiting for the reply. */
  track,

  /** Attributes subsequent events to the account. */
  async identify(profileId: string, traits: Record<string, unknown> = {}) {
    if (!isDesktopMode()) return console.warn('[Tracker] No bridge, not identified:', profileId)
    console.debug('[Tracker] Identifying:', profileId)
    await send('identify', () => desktopAPI.tracking.identify(profileId, traits))
  },

  /** Stops attributing events to the account. */
  async clear() {
    if (!isDesktopMode()) return
    console.debug('[Tracker] Clearing...')
    await send('clear', () => desktopAPI.tracking.clear())
  },
}
