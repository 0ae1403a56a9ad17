import type { BrowserStatus } from '../../common/browser-status'

/** What the window shows of the embedded page; `awaiting_takeover`: automation asks the user to take it over. */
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
