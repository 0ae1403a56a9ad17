const NAME_LIMIT = 200

/** Returns the name for an archived brand, so that its original name can be used again. */
export function archivedBrandName(name: string, nowMs = Date.now()) {
  const suffix = `-archived-${nowMs}`
  // Truncating inside a surrogate pair would leave half a character.
  const kept = name.slice(0, NAME_LIMIT - suffix.length).replace(/[\uD800-\uDBFF]$/, '')
  return kept + suffix
}
