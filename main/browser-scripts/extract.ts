import { BANNER_ID, OVERLAY_ID } from './_overlay'

export interface ExtractedHtml {
  url: string
  title: string
  html: string
}

/** What surrounds the content, and what automation has put over it. */
const furniture = `script, style, iframe, nav, footer, header, .ad, .cookie-banner, #${OVERLAY_ID}, #${BANNER_ID}`

/** The HTML of the page's main part, or of everything that the selector finds. The page stays as it is. */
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
