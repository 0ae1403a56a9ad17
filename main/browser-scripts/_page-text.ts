import { allElements, fullText } from './_components'

/** Returns the page's visible text, which is empty until the page has a body. The text inside components follows. */
export function readPageText(): string {
  const parts = document.body ? [document.body] : []
  for (const { shadowRoot } of allElements())
    for (const part of shadowRoot?.children ?? [])
      if (part instanceof HTMLElement && part.checkVisibility({ visibilityProperty: true })) parts.push(part)
  // biome-ignore lint/performance/useDomNodeTextContent: the text of hidden parts doesn't count
  return parts.map(part => part.innerText).join('\n')
}

/** Returns the text of an element, which may be a field. */
export const textIn = (element: Element) =>
  'value' in element && typeof element.value === 'string' ? element.value : fullText(element)

export const hasAnyOf = (text: string, words: string[]) => words.some(word => text.includes(word))
