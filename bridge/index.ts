/*
 * Builds the page's API on top of the host, publishes its parts as globals and then wraps the
 * console so that messages also go to the host's log.
 */
import type { CallForms } from '../common/ipc/bridge-script'
import { createBridgeApi } from '../common/ipc/client'
import type { BridgeHost } from '../runtime/types'

declare const runtimeHost: BridgeHost
declare const callForms: CallForms

const host = runtimeHost
const api = createBridgeApi(host, callForms)
api.electronAPI.localfiles.getPathFromDrag = host.pathOfDroppedFile
// Properties defined this way are read-only and cannot be redefined, so later page code cannot
// replace them.
for (const [name, value] of Object.entries(api)) Object.defineProperty(globalThis, name, { value })

// Copies the page's console output to the daily log.
for (const [method, level] of [
  ['error', 'error'],
  ['warn', 'warn'],
  ['info', 'info'],
  ['log', 'info'],
  ['debug', 'debug'],
] as const) {
  const write = console[method].bind(console)
  console[method] = (...parts: unknown[]) => {
    write(...parts)
    // A failed log call is ignored, as it would otherwise surface as an unhandled rejection.
    host.invoke('window:log', { level, text: parts.map(readable).join(' ') }).catch(() => {})
  }
}

function readable(part: unknown): string {
  if (typeof part === 'string') return part
  if (part instanceof Error) return part.stack || String(part)
  try {
    // `JSON.stringify` returns undefined for undefined or a function, and throws on a cycle. Both
    // cases end in `String`.
    return JSON.stringify(part) ?? String(part)
  } catch {
    return String(part)
  }
}
