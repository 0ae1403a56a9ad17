import { parseHTML } from 'linkedom'

/** What a workflow wants left out of an extraction. */
export interface HtmlPreprocessConfig {
  /** Elements to delete with everything inside. */
  removeSelectors?: string[]
  /** Elements to replace by their own content. */
  unwrapSelectors?: string[]
  /** The smallest elements that hold one of these texts go. */
  removeTextContains?: string[]
  /** The element that holds the text goes, with everything after it in its parent. */
  removeFromText?: string[]
  stripZeroWidthChars?: boolean
}

const ZERO_WIDTH_CHAR_REGEX = /[\u200B-\u200F\uFEFF]/g

export const hasConfig = ({ stripZeroWidthChars, ...lists }: HtmlPreprocessConfig) =>
  stripZeroWidthChars === true || Object.values(lists).some(list => list?.length)

/** HTML that nothing is asked of comes back as it is. */
export function preprocessHtml(html: string, config?: HtmlPreprocessConfig | null): string {
  if (!config || !hasConfig(config)) return html
  const { document } = parseHTML(html)

  for (const element of select(document, config, 'removeSelectors')) element.remove()
  for (const element of select(document, config, 'unwrapSelectors'))
    if (element.parentNode) element.replaceWith(...element.childNodes)
  for (const text of textsOf(config.removeTextContains))
    for (const element of innermostFirst(document)) if (holds(element, text)) element.remove()
  for (const text of textsOf(config.removeFromText))
    cutFrom(innermostFirst(document).find(element => holds(element, text)))

  const cleaned = document.toString()
  return config.stripZeroWidthChars ? cleaned.replace(ZERO_WIDTH_CHAR_REGEX, '') : cleaned
}

/** Looks for each selector only once the one before it has been dealt with. */
function* select(
  document: Document,
  config: HtmlPreprocessConfig,
  list: 'removeSelectors' | 'unwrapSelectors',
): Generator<Element> {
  for (const selector of config[list]?.filter(Boolean) ?? [])
    try {
      yield* [...document.querySelectorAll(selector)]
    } catch (error) {
      throw new Error(`HTML 预处理失败：${list} 选择器 "${selector}" 无效（${(error as Error).message}）`)
    }
}

const textsOf = (texts?: string[] | null) => (texts ?? []).filter(Boolean).map(text => text.toLowerCase())

const holds = (element: Element, text: string) => element.textContent.toLowerCase().includes(text)

const innermostFirst = (document: Document) =>
  [...document.querySelectorAll('*')]
    .filter(({ localName }) => !['html', 'head', 'body'].includes(localName))
    .reverse()

function cutFrom(element: Element | undefined) {
  while (element?.nextSibling) element.nextSibling.remove()
  element?.remove()
}
