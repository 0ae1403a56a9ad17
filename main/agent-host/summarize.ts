const OPAQUE_KEYS = new Set(['checkpoint', 'metadata', 'config', 'store'])

/** Shortens a JSON value for a log line and leaves the conversation's messages out. */
export function summarize(value: unknown, depth = 0): unknown {
  if (typeof value === 'string' && value.length > 200)
    return `${value.slice(0, 200)}... (truncated, total length: ${value.length})`
  if (typeof value !== 'object' || value === null) return value
  if (depth > 2) return Array.isArray(value) ? `[Array(${value.length})]` : '[Object]'

  const deeper = (inner: unknown) => summarize(inner, depth + 1)
  if (Array.isArray(value)) {
    if (value.length <= 5) return value.map(deeper)
    const first = JSON.stringify(value.slice(0, 3).map(deeper))
    return `[Array of ${value.length} items: ${first} ... +${value.length - 3} more]`
  }
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => {
      if (key === 'messages' && Array.isArray(inner)) return [key, `[Messages Array (${inner.length} items)]`]
      return [key, OPAQUE_KEYS.has(key) ? '[Object]' : deeper(inner)]
    }),
  )
}
