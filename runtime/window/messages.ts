/** Messages from the scripts in our pages to the runtime. */
export type FromPage =
  | { type: 'request'; id: number; channel: string; value?: unknown }
  | { type: 'private'; channel: string; value?: unknown }
  | { type: 'dropped-file'; id: number }
  /** Focus, size or visibility may have changed. */
  | { type: 'state'; hasFocus: boolean }
  | { type: 'title'; title: string }
  | { type: 'background'; color: string }
  | { type: 'new-window'; url: string }
  /** The page tried to navigate to an address that makes no request the runtime could intercept. */
  | { type: 'leave'; url: string }
  | { type: 'close' }

/** Messages from the runtime to those scripts. */
export type ToPage =
  | { type: 'reply'; id: number; value?: unknown; error?: string }
  | { type: 'event'; channel: string; value?: unknown }
  | { type: 'private'; channel: string; value?: unknown }

/** This event hands the element that carries messages between the worlds to the page's world. */
export const portEvent = 'velmora-port'
/** The name of the binding that only the bridge world can call. */
export const toRuntime = 'velmoraToRuntime'
export const bridgeWorld = 'bridge'
