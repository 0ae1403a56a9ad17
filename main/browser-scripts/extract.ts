import { findAll, findElement, quickText, renderedChildren, renderedParent } from './_components'
import { findSinceQuestion } from './_conversation'
import { BANNER_ID, OVERLAY_ID } from './_overlay'

export interface ExtractedHtml {
  url: string
  title: string
  html: string
}

/** Elements that surround the content, and those that automation adds to the page. */
const furniture = `script, noscript, style, iframe, nav, footer, .ad, .cookie-banner, #${OVERLAY_ID}, #${BANNER_ID}`
/** A picture inside the text of an answer can be longer than the whole text. */
const inlinePicture = 'img[src^="data:" i]'
/** The header of an article holds its title, while that of the page holds the site's name and menu. */
const pageHeader = 'header:not(article *, main *)'
/** A part with a smaller share of the text without extras, such as a teaser or a description, is not the content. */
const leastShare = 4 / 5
const named = (name: string) => `[id*=${name} i], [class*=${name} i]`
/** Comments and lists of links to other pages, which can be longer than an article. */
const extraParts = `:is(aside, ${named('comment')}, :is(${named('related')}, ${named('recommend')}):has(a)):not(a, a *)`
/** A part with a smaller share of all text, extras included, may be the first post of a thread. */
const leastShareWithExtras = 1 / 4
/** A part without the title may be the description of a product, with its data beside it. */
const leastShareWithoutTitle = 1 / 2
/** Prices are content, however short the text around them is. */
const price = /[¥￥$€£]\s?\d/

interface Options {
  selector?: string
  /** The texts of matches to leave out, because they belong to earlier parts of a conversation. */
  earlier?: readonly string[]
}

/** Returns the HTML of the page's main content, or of all matches of the selector, without changing the page. */
export default function extract({ selector, earlier }: Options = {}): ExtractedHtml {
  return {
    url: location.href,
    title: document.title,
    html: selector ? allMatches(selector, earlier) : mainContent(),
  }
}

function allMatches(selector: string, earlier?: readonly string[]) {
  const matches = findSinceQuestion(selector, earlier)
  if (!matches.length) throw new Error(`extract: 未找到选择器 "${selector}" 匹配的元素`)
  return matches
    .map(element => without(`${furniture}, header, ${inlinePicture}`, copyOf(element)).outerHTML)
    .join('\n')
}

/** Prefers articles to the `main` element, and that to the whole page. */
function mainContent() {
  const copies = new Map<Element, Element>()
  const body = copyOf(document.body, part => getComputedStyle(part).display !== 'none', copies)
  without(`${furniture}, ${pageHeader}`, body)
  const contentOf = (element: Element | null) => {
    const copy = element && copies.get(element)
    return copy ? [{ copy, length: lengthOutsideLinks(copy) }] : []
  }
  const [page] = contentOf(document.body)
  const extras = findExtras(body)
  const articles = findAll('article').filter(
    article =>
      article.checkVisibility() &&
      !isInside(article, 'article') &&
      !extras.some(extra => extra.contains(copies.get(article) ?? null)),
  )
  const parts = [...mainArticle(articles.flatMap(contentOf)), ...contentOf(findElement('main'))]
  const ownLength = page.length - sum(extras.map(extra => ({ length: lengthOutsideLinks(extra) })))
  const isContent = ({ copy, length }: typeof page) =>
    length >= leastShare * ownLength &&
    length >= (copy.querySelector('h1') ? leastShareWithExtras : leastShareWithoutTitle) * page.length &&
    countPrices(copy) === countPrices(body)
  const { copy } = parts.find(isContent) ?? page
  return copy.querySelector('h1') ? copy.innerHTML : titleOutside() + copy.innerHTML
}

/** A part with the title or a table belongs to the content, whatever its name is. */
function findExtras(body: Element) {
  const extras: Element[] = []
  for (const part of body.querySelectorAll(extraParts))
    if (!extras.at(-1)?.contains(part) && !part.querySelector('h1, table')) extras.push(part)
  return extras
}

/** Returns the article that has only teasers beside it. Several of similar length are cards, or the posts of a list. */
function mainArticle<Part extends { length: number }>(articles: Part[]) {
  const most = (sum(articles) * 3) / 4
  return articles.filter(({ length }) => length > most)
}

/** Returns a title that stands outside the content. The name of the site would be a link. */
function titleOutside() {
  const title = findAll('h1').find(
    heading =>
      heading.checkVisibility() &&
      quickText(heading) &&
      !findElement('a', heading) &&
      !isInside(heading, 'a'),
  )
  return title ? without(furniture, copyOf(title)).outerHTML : ''
}

function isInside(element: Element, tag: string) {
  for (let at = renderedParent(element); at; at = renderedParent(at)) if (at.localName === tag) return true
  return false
}

/** Elements of this document are inert, so copies of components do not run. */
const desk = document.implementation.createHTMLDocument()

/** Copies an element as rendered: a component contains what it shows. `copies` gets the copy of each element. */
function copyOf(element: Element, isCopied = (_: Element) => true, copies?: Map<Element, Element>): Element {
  const copy = desk.importNode(element, false)
  copies?.set(element, copy)
  for (const child of renderedChildren(element))
    if (!(child instanceof Element)) copy.append(desk.importNode(child))
    else if (isCopied(child)) copy.append(copyOf(child, isCopied, copies))
  return copy
}

function without(selector: string, copy: Element) {
  for (const part of copy.querySelectorAll(selector)) part.remove()
  return copy
}

/** Menus and lists of other pages are links. */
const lengthOutsideLinks = (copy: Element) =>
  textLength(copy) - sum([...copy.querySelectorAll('a')].map(link => ({ length: textLength(link) })))

const countPrices = (copy: Element) => copy.textContent.split(price).length - 1
const textLength = (element: Element) => element.textContent.replace(/\s/g, '').length
const sum = (parts: { length: number }[]) => parts.reduce((total, { length }) => total + length, 0)
