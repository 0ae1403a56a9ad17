import { attachErrorStackIfNeeded, type Track } from '../../common/usage-events'
import { desktopAPI, isDesktopMode } from '../bridge'

/** Waits for an answer of the main process; what goes wrong is logged and never disturbs the caller. */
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

/** The page's way to the usage analytics, which the main process keeps and sends. Nothing here ever fails. */
export const tracker = {
  /** Doesn't wait. */
  track,

  /** Files the following events under the account. */
  async identify(profileId: string, traits: Record<string, unknown> = {}) {
    if (!isDesktopMode()) return console.warn('[Tracker] No bridge, not identified:', profileId)
    console.debug('[Tracker] Identifying:', profileId)
    await send('identify', () => desktopAPI.tracking.identify(profileId, traits))
  },

  /** Ends that. */
  async clear() {
    if (!isDesktopMode()) return
    console.debug('[Tracker] Clearing...')
    await send('clear', () => desktopAPI.tracking.clear())
  },
}
