import type { BrowserHost } from '../browser/browser-host'

/** The part of the browser host that searches use. */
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
  | 'expectAnswer'
  | 'waitForAnswer'
  | 'getLoginState'
  | 'requestTakeover'
  | 'capturePage'
  | 'setViewportOverride'
  | 'clearViewportOverride'
>
