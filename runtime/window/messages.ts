/** What the scripts in our pages say to the runtime. */
export type FromPage =
  | { type: 'request'; id: number; channel: string; value?: unknown }
  | { type: 'private'; channel: string; value?: unknown }
  | { type: 'dropped-file'; id: number }
  /** Focus, size or visibility may have changed. */
  | { type: 'state'; hasFocus: boolean }
  | { type: 'title'; title: string }
  | { type: 'background'; color: string }
  | { type: 'new-window'; url: string }
  /** A link or script wants to leave for an address that no request would show. */
  | { type: 'leave'; url: string }
  | { type: 'close' }

/** What the runtime says to them. */
export type ToPage =
  | { type: 'answer'; id: number; value?: unknown; error?: string }
  | { type: 'event'; channel: string; value?: unknown }
  | { type: 'private'; channel: string; value?: unknown }

/** The event by which the script in the page's world gets the element that carries messages between the worlds. */
export const portEvent = 'velmora-port'
/** The function that only the bridge world has. */
export const toRuntime = 'velmoraToRuntime'
export const bridgeWorld = 'bridge'
