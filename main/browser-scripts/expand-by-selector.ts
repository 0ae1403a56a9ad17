import { click, isClickable } from './_clickable'

/** Clicks whatever the selectors find, once, at the place in it that reacts. */
export default function expandBySelector({ selectors }: { selectors: readonly string[] }) {
  for (const selector of selectors)
    for (const element of document.querySelectorAll(selector))
      click([element, ...element.querySelectorAll('*')].find(isClickable) ?? element)
}
