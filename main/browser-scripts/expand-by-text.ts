import { click, isClickable, withAncestors } from './_clickable'
import { allElements } from './_components'

/** Clicks the elements whose text equals one of `texts`, and returns the number of clicks. */
export default function expandByText({ texts }: { texts: readonly string[] }): number {
  let clicks = 0
  for (const text of texts)
    for (const element of [...allElements()]) {
      if (element.childElementCount || element.textContent.trim() !== text) continue
      if (click(withAncestors(element).find(isClickable) ?? element)) clicks++
    }
  return clicks
}
