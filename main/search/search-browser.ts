import type { BrowserHost } from '../browser/browser-host'

/** What searches use of the embedded page. */
export type SearchBrowser = Pick<
  BrowserHost,
  | 'getState'
  | 'getStatus'
  | 'on'
  | 'off'
  | 'ensureOpen'
  | 'stop'
  | 'delay'
  | 'runScript'
  | 'agentSnapshot'
  | 'agentExtract'
  | 'agentClick'
  | 'agentType'
  | 'agentPressKey'
  | 'agentScroll'
  | 'agentWait'
  | 'getLoginState'
  | 'requestTakeover'
  | 'capturePage'
  | 'setViewportOverride'
  | 'clearViewportOverride'
>
