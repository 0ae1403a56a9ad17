import { parseHTML } from 'linkedom'

/** Describes what a workflow wants removed from extracted HTML. */
export interface HtmlPreprocessConfig {
  /** Elements to delete with everything inside. */
  removeSelectors?: string[]
  /** Elements to replace by their own content. */
  unwrapSelectors?: string[]
  /** The innermost elements that contain one of these texts are removed. */
  removeTextContains?: string[]
  /** The element that contains the text is removed, along with everything after it in its parent. */
  removeFromText?: string[]
  stripZeroWidthChars?: boolean
}

const ZERO_WIDTH_CHAR_REGEX = /[\u200B-\u200F\uFEFF]/g

const hasConfig = ({ stripZeroWidthChars, ...lists }: HtmlPreprocessConfig) =>
  stripZeroWidthChars === true || Object.values(lists).some(list => list?.length)

/** Returns the HTML unchanged when the configuration requests nothing. */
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

  // Attributes are serialized without escaping, and "&reg_id=1" in a link would later be read as "®_id=1".
  for (const element of document.querySelectorAll('*'))
    for (const attribute of element.attributes) attribute.value = attribute.value.replaceAll('&', '&amp;')

  const cleaned = document.toString()
  return config.stripZeroWidthChars ? cleaned.replace(ZERO_WIDTH_CHAR_REGEX, '') : cleaned
}

/** Evaluates each selector lazily, after the matches of the previous one have been processed. */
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
