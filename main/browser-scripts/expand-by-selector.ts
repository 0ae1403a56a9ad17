import { click, isClickable } from './_clickable'

/** Clicks each element that the selectors match once, on its clickable part. */
export default function expandBySelector({ selectors }: { selectors: readonly string[] }) {
  for (const selector of selectors)
    for (const element of document.querySelectorAll(selector))
      click([element, ...element.querySelectorAll('*')].find(isClickable) ?? element)
}
