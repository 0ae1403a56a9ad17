import { click, isClickable } from './_clickable'
import { allElements, findAll } from './_components'

/** Clicks each element that the selectors match once, on its clickable part. */
export default function expandBySelector({ selectors }: { selectors: readonly string[] }) {
  for (const selector of selectors)
    for (const element of findAll(selector))
      click([element, ...allElements(element)].find(isClickable) ?? element)
}
