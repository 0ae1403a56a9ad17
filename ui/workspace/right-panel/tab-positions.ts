const SCROLL_EDGE_THRESHOLD = 40
const SCROLL_SPEED = 10

/** Returns the x of each place where a tab can be dropped: before the first, between two, after the last. */
export function gapPositions(tabs: { left: number; right: number }[]) {
  if (!tabs.length) return []
  const before = tabs.map(({ left }, index) => (index ? (tabs[index - 1].right + left) / 2 : left))
  return [...before, tabs.at(-1)!.right]
}

/** Returns the gap nearest to the pointer, or -1 outside the strip. `x` counts from the strip's visible left edge. */
export function getDropIndex(gaps: number[], x: number, strip: { scrollLeft: number; clientWidth: number }) {
  if (x < 0 || x > strip.clientWidth) return -1
  const distances = gaps.map(gap => Math.abs(gap - strip.scrollLeft - x))
  return distances.indexOf(Math.min(...distances))
}

/** Returns the new order, or undefined when the drop leaves the tab where it is. */
export function moveTab<T>(order: T[], sourceIndex: number, dropIndex: number) {
  if (dropIndex < 0 || dropIndex === sourceIndex || dropIndex === sourceIndex + 1) return undefined
  const target = dropIndex > sourceIndex ? dropIndex - 1 : dropIndex
  return order.toSpliced(sourceIndex, 1).toSpliced(target, 0, order[sourceIndex])
}

/** Returns how far the strip scrolls for one pointer move near its edges; negative is to the left. */
export function edgeScrollStep(x: number, stripWidth: number) {
  const step = (distance: number) =>
    Math.max(0, Math.ceil((SCROLL_SPEED * (SCROLL_EDGE_THRESHOLD - distance)) / SCROLL_EDGE_THRESHOLD))
  return step(stripWidth - x) - step(x)
}
