const NAME_LIMIT = 200

/** The name under which a brand is archived, so that its own name is free again. */
export function archivedBrandName(name: string, nowMs = Date.now()) {
  const suffix = `-archived-${nowMs}`
  // A cut through a pair of code units leaves half a character behind.
  const kept = name.slice(0, NAME_LIMIT - suffix.length).replace(/[\uD800-\uDBFF]$/, '')
  return kept + suffix
}
