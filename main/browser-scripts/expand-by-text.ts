import { click, isClickable } from './_clickable'
import { allElements, renderedParent } from './_components'

const LEVELS = 5

/** Clicks the visible elements whose text equals one of `texts`, and returns the number of clicks. */
export default function expandByText({ texts }: { texts: readonly string[] }): number {
  let clicks = 0
  for (const text of texts)
    for (const element of [...allElements()]) {
      if (element.childElementCount || element.textContent.trim() !== text) continue
      if (!element.checkVisibility()) continue
      if (click(withAncestors(element).find(isClickable) ?? element)) clicks++
    }
  return clicks
}

function withAncestors(element: Element) {
  const found = []
  for (let at: Element | null = element; at && found.length < LEVELS; at = renderedParent(at)) found.push(at)
  return found
}
