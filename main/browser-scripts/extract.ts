import { BANNER_ID, OVERLAY_ID } from './_overlay'

export interface ExtractedHtml {
  url: string
  title: string
  html: string
}

/** Elements that surround the content, and those that automation adds to the page. */
const furniture = `script, style, iframe, nav, footer, header, .ad, .cookie-banner, #${OVERLAY_ID}, #${BANNER_ID}`

/** Returns the HTML of the page's main content, or of all matches of the selector, without changing the page. */
export default function extract({ selector }: { selector?: string } = {}): ExtractedHtml {
  return {
    url: location.href,
    title: document.title,
    html: selector ? allMatches(selector) : mainPart(),
  }
}

function allMatches(selector: string) {
  const matches = [...document.querySelectorAll(selector)]
  if (!matches.length) throw new Error(`extract: 未找到选择器 "${selector}" 匹配的元素`)
  return matches.map(element => withoutFurniture(element).outerHTML).join('\n')
}

const mainPart = () =>
  withoutFurniture(document.querySelector('article') ?? document.querySelector('main') ?? document.body)
    .innerHTML

function withoutFurniture(element: Element) {
  const copy = element.cloneNode(true) as Element
  for (const part of copy.querySelectorAll(furniture)) part.remove()
  return copy
}
