import { sliceText } from './slice-text'

const NAME_LIMIT = 200

/** Returns the name for an archived brand, so that its original name can be used again. */
export function archivedBrandName(name: string, nowMs = Date.now()) {
  const suffix = `-archived-${nowMs}`
  return sliceText(name, 0, NAME_LIMIT - suffix.length) + suffix
}
