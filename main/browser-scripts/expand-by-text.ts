import { click, isClickable } from './_clickable'

const LEVELS = 5

/** Clicks the elements whose text equals one of `texts`, and returns the number of clicks. */
export default function expandByText({ texts }: { texts: readonly string[] }): number {
  let clicks = 0
  for (const text of texts)
    for (const element of document.querySelectorAll('*')) {
      if (element.childElementCount || element.textContent.trim() !== text) continue
      if (click(withAncestors(element).find(isClickable) ?? element)) clicks++
    }
  return clicks
}

function withAncestors(element: Element) {
  const found = [element]
  while (found.length < LEVELS && found.at(-1)!.parentElement) found.push(found.at(-1)!.parentElement!)
  return found
}
