import type { BrowserStatus } from '../../common/browser-status'

/**
 * The embedded page's state as the window shows it. In `awaiting_takeover`, automation is asking the user to take
 * over.
 */
export type WindowBrowserState = 'idle' | 'navigating' | 'locked' | 'awaiting_takeover' | 'taken_over'

const shownAs: Record<BrowserStatus['state'], WindowBrowserState> = {
  idle: 'idle',
  opening: 'navigating',
  agent_control: 'locked',
  user_control: 'taken_over',
}

export const mapNativeStatus = (
  state: BrowserStatus['state'],
  takeoverRequested = false,
): WindowBrowserState =>
  takeoverRequested && state === 'agent_control' ? 'awaiting_takeover' : (shownAs[state] ?? 'idle')
