import * as api from './bridge-api'
import type { CallForms } from './bridge-script'
import type { WindowEvents } from './events'

/** The transport for requests and events between a page and the main process. */
interface Host {
  invoke(channel: string, value?: unknown): Promise<unknown>
  on(channel: string, listener: (value: unknown) => void): () => void
}

/** Creates the page's four API objects from their tables. */
export function createBridgeApi(host: Host, callForms: CallForms) {
  // Each listener is registered once per event, so that it can later be removed by reference.
  const registrations = new Map<string, Map<unknown, () => void>>()

  function stop(event: string, listener: unknown) {
    const registered = registrations.get(event)
    registered?.get(listener)?.()
    registered?.delete(listener)
  }

  function listen(event: string, raw: boolean, listener: (...values: unknown[]) => void) {
    stop(event, listener)
    const end = host.on(event, value => (raw ? listener({ channel: event }, value) : listener(value)))
    if (!registrations.has(event)) registrations.set(event, new Map())
    registrations.get(event)!.set(listener, end)
    return () => {
      if (registrations.get(event)?.get(listener) === end) stop(event, listener)
    }
  }

  function invoke(channel: string) {
    const { args, unwrapped, raw } = callForms[channel] ?? {}
    return async (...values: unknown[]) => {
      const value = args ? Object.fromEntries(args.map((name, i) => [name, values[i]])) : values[0]
      if (raw) return host.invoke(channel, value)
      const reply = await host.invoke(channel, value).catch(error => failureReply(channel, error))
      return unwrapped ? unwrap(reply) : reply
    }
  }

  type Entry = string | { listen: keyof WindowEvents; raw: boolean } | { unlisten: keyof WindowEvents }
  const method = (entry: Entry) =>
    typeof entry === 'string'
      ? invoke(entry)
      : 'listen' in entry
        ? (listener: () => void) => listen(entry.listen, entry.raw, listener)
        : (listener: unknown) => stop(entry.unlisten, listener)
  const object = (table: Record<string, Entry>) =>
    Object.fromEntries(Object.entries(table).map(([name, entry]) => [name, method(entry)]))

  return {
    electronAPI: Object.fromEntries(
      Object.entries(api.electronAPI).map(([area, table]) => [area, object(table)]),
    ) as unknown as api.ElectronAPI,
    electronAgentTransport: object(api.electronAgentTransport) as unknown as api.ElectronAgentTransport,
    electronBrowserAPI: object(api.electronBrowserAPI) as unknown as api.ElectronBrowserAPI,
    electronUrlFetchAPI: object(api.electronUrlFetchAPI) as unknown as api.ElectronUrlFetchAPI,
  }
}

/** Turns a request that never reached a handler into an error reply, so that callers have one kind of failure. */
function failureReply(channel: string, error: unknown) {
  console.error(`[bridge] ${channel} failed:`, error)
  return { error: { code: 'internal', message: 'Internal error' } }
}

/** Returns an envelope's data or throws its error. Any other value is returned unchanged. */
function unwrap(reply: unknown) {
  if (typeof reply !== 'object' || reply === null) return reply
  if ('data' in reply) return reply.data
  if ('error' in reply) throw reply.error
  return reply
}
