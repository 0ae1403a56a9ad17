import { elementOfRef } from './_refs'

export type ClickPoint = { found: false } | { found: true; x: number; y: number }

/** An element without a size usually comes from an outdated snapshot and cannot be clicked. */
export default function clickGetCoords({ ref }: { ref: string }): ClickPoint {
  const box = elementOfRef(ref)?.getBoundingClientRect()
  if (!box?.width || !box.height) return { found: false }
  return { found: true, x: box.left + box.width / 2, y: box.top + box.height / 2 }
}
